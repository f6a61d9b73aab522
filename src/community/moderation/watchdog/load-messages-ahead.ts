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
  const store = communityStore(communityId);
  const options = signal && { signal };
  const since = nowSeconds();
  // Usually there are none at all, which takes a single look at the index of dates to find out.
  if ((await store.count([{ since }], options)).count === 0) return [];
  const kinds = [...CHANNEL_MESSAGE_KINDS, ...CHANNEL_SIDE_KINDS];
  const events = await store.query([{ kinds, since, limit: MAX_MESSAGES }], options);
  return withoutExpired(events)
    .filter((event) => channelIds.has(channelOf(event)!))
    .map(toPlainRumor);
}
