import { getFilterLimit, matchFilters, type Filter } from 'nostr-tools/filter';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';

/** The most events that an answer can contain; `Infinity` when the filters set no limit, 0 when they match nothing. */
export const totalLimit = (filters: readonly NostrFilter[]): number =>
  filters.reduce((sum, filter) => sum + getFilterLimit(filter as Filter), 0);

/** Whether an event is among those that were requested. */
export const wasAskedFor = (event: NostrEvent, filters: readonly NostrFilter[]): boolean =>
  matchFilters(filters as unknown as Filter[], event);

/** The filter without its limit and time range. */
export const withoutBounds = ({ limit: _limit, since: _since, until: _until, ...wanted }: NostrFilter): NostrFilter =>
  wanted;
