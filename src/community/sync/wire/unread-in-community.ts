import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { hasForumTitle } from '#src/community/protocol/rules/has-forum-title.ts';
import { hasOldRows } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { storedOldKeyRules } from '../opening/late-rows.ts';
import { deletedMessageIds } from '../rows/deleted-message-ids.ts';
import { loadRecentByChannel } from '../store/channel-queries.ts';
import type { ChannelRumor } from '../store/community-store.ts';
import type { RoomMarks } from './types.ts';

const PER_CHANNEL = 50;
const NO_OLD_KEYS = { standingOf: () => undefined };

/** Whether the device has a message that the account hasn't read. In muted channels, only mentions count. */
export async function hasUnreadInCommunity(
  community: Community,
  channels: readonly CommunityChannel[],
  self: Pubkey,
  marks: RoomMarks,
  banned: ReadonlySet<Pubkey> | undefined,
): Promise<boolean> {
  const { idHex: communityIdHex } = community;
  const ids = channels.map(({ idHex }) => idHex);
  const recent = await loadRecentByChannel(communityIdHex, ids, { perChannel: PER_CHANNEL });
  // People who were locked out must not be able to stop members' devices from following the community.
  const { standingOf } = hasOldRows(community, recent.values()) ? await storedOldKeyRules(community) : NO_OLD_KEYS;
  return channels.some((channel) => {
    const isForum = marks.isForum(channel);
    const isMuted = marks.isMuted(communityIdHex, channel.idHex);
    const readUntil = marks.readUntil(channel.idHex);
    const standing = standingOf(channel.idHex);
    const counts = (row: ChannelRumor) => !standing || ['counts', 'overdue'].includes(standing(row));
    const rumors = recent.get(channel.idHex) ?? [];
    const deleted = deletedMessageIds(rumors);
    return rumors.some((row) => {
      const { author, createdAt, kind, rumorId, tags } = row;
      if (kind !== CHAT_MESSAGE_KIND || author === self || createdAt <= readUntil || deleted.has(rumorId)) return false;
      if (banned?.has(author) || !counts(row)) return false;
      if (isForum && !hasForumTitle({ kind, tags })) return false;
      return !isMuted || tags.some(([name, pubkey]) => name === 'p' && pubkey === self);
    });
  });
}
