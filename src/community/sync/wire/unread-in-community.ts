import { hasOldRows } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { storedGuestbookExtras } from '../control/stored-guestbook-extras.ts';
import { storedOldKeyRules } from '../opening/late-rows.ts';
import { loadRecentByChannel } from '../store/channel-queries.ts';
import type { ChannelRumor } from '../store/community-store.ts';
import type { RoomMarks } from './types.ts';

const PER_CHANNEL = 50;
const NO_OLD_KEYS = { standingOf: () => undefined };

/** Whether the device has a message that marks one of the channels as unread. */
export async function hasUnreadInCommunity(
  community: Community,
  channels: readonly CommunityChannel[],
  state: ControlState | undefined,
  { unreadIn }: Pick<RoomMarks, 'unreadIn'>,
): Promise<boolean> {
  const ids = channels.map(({ idHex }) => idHex);
  const recent = await loadRecentByChannel(community.idHex, ids, { perChannel: PER_CHANNEL });
  // People who were locked out must not be able to stop members' devices from following the community.
  const { standingOf } = hasOldRows(community, recent.values()) ? await storedOldKeyRules(community) : NO_OLD_KEYS;
  const { timeouts = [] } = state ? await storedGuestbookExtras(community, state) : {};
  const isUnread = unreadIn(community, state, new Map(timeouts.map(({ pk, ...timeout }) => [pk, timeout])));
  return channels.some((channel) => {
    const standing = standingOf(channel.idHex);
    const counts = (row: ChannelRumor) => !standing || ['counts', 'overdue'].includes(standing(row));
    return isUnread(channel, (recent.get(channel.idHex) ?? []).filter(counts));
  });
}
