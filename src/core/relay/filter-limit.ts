import { getFilterLimit, matchFilters, type Filter } from 'nostr-tools/filter';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';

/** The most events that an answer can hold; `Infinity` when the filters set no bound, 0 when they match nothing. */
export const totalLimit = (filters: readonly NostrFilter[]): number =>
  filters.reduce((sum, filter) => sum + getFilterLimit(filter as Filter), 0);

/** Whether a relay was asked for this event at all. */
export const wasAskedFor = (event: NostrEvent, filters: readonly NostrFilter[]): boolean =>
  matchFilters(filters as unknown as Filter[], event);

/** What a filter asks for, however much and from whatever time. */
export const withoutBounds = ({ limit: _limit, since: _since, until: _until, ...wanted }: NostrFilter): NostrFilter =>
  wanted;
