import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { CHANNEL_MESSAGE_KINDS, CHANNEL_SIDE_KINDS } from '#src/community/sync/store/channel-kinds.ts';
import { channelOf, communityStore, toPlainRumor } from '#src/community/sync/store/community-store.ts';
import { withoutExpired } from '#src/community/sync/store/query-channel-rumors.ts';

const MAX_MESSAGES = 1_000;

/**
 * Stored messages of these channels with a future date. Queries for the newest messages leave out those that are far
 * ahead.
 */
export async function loadMessagesAhead(
  communityId: CommunityId,
  channelIds: ReadonlySet<ChannelId>,
  signal?: AbortSignal,
): Promise<PlainRumor[]> {
  const kinds = [...CHANNEL_MESSAGE_KINDS, ...CHANNEL_SIDE_KINDS];
  const ahead = { kinds, since: nowSeconds(), limit: MAX_MESSAGES };
  const events = await communityStore(communityId).query([ahead], signal && { signal });
  return withoutExpired(events)
    .filter((event) => channelIds.has(channelOf(event)!))
    .map(toPlainRumor);
}
