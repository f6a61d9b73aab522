import { nowSeconds } from '#src/core/clock.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { type ChannelRumor, communityStore, toChannelRumor } from './community-store.ts';

/** The stored rumors of a channel, newest first. Excludes expired ones. */
export async function queryChannelRumors(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  filters: readonly NostrFilter[],
  options?: QueryOptions,
): Promise<ChannelRumor[]> {
  return toChannelRows(await queryChannelEvents(communityIdHex, channelIdHex, filters, options), channelIdHex);
}

/** Like `queryChannelRumors`, but includes expired ones, for counting. */
export const queryChannelEvents = (
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  filters: readonly NostrFilter[],
  options?: QueryOptions,
): Promise<Rumor[]> =>
  // The channel comes last, because the other filters select a smaller index range.
  communityStore(communityIdHex).query(
    filters.map((filter) => ({ ...filter, '#channel': [channelIdHex] })),
    options,
  );

export const toChannelRows = (events: readonly Rumor[], channelIdHex: ChannelId): ChannelRumor[] =>
  withoutExpired(events).map((event) => toChannelRumor(event, channelIdHex));

export const withoutExpired = (events: readonly Rumor[]): Rumor[] =>
  events.filter(({ tags }) => !isExpired(tags, nowSeconds()));
