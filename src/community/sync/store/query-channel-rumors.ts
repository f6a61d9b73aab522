import { nowSeconds } from '#src/core/clock.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { type ChannelRumor, communityStore, toChannelRumor } from './community-store.ts';

/** What is stored of a channel, newest first, without what has expired. */
export async function queryChannelRumors(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  filters: readonly NostrFilter[],
  options?: QueryOptions,
): Promise<ChannelRumor[]> {
  return toChannelRows(await queryChannelEvents(communityIdHex, channelIdHex, filters, options), channelIdHex);
}

/** The same with what has expired, for those who count. */
export const queryChannelEvents = (
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  filters: readonly NostrFilter[],
  options?: QueryOptions,
): Promise<Rumor[]> =>
  // The channel comes last: whatever else a filter names is found in a shorter index range.
  communityStore(communityIdHex).query(
    filters.map((filter) => ({ ...filter, '#channel': [channelIdHex] })),
    options,
  );

export const toChannelRows = (events: readonly Rumor[], channelIdHex: ChannelId): ChannelRumor[] =>
  withoutExpired(events).map((event) => toChannelRumor(event, channelIdHex));

export const withoutExpired = (events: readonly Rumor[]): Rumor[] =>
  events.filter(({ tags }) => !isExpired(tags, nowSeconds()));
