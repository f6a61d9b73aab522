import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { MediaFilter } from '#src/community/sync/store/message-search.ts';

/** A day of somebody's calendar, as YYYY-MM-DD. */
export type LocalDate = `${number}-${number}-${number}`;

/** What somebody searches for. An empty list or text leaves everything in. */
export interface SearchFilters {
  /** As it stands in the field, with the tokens that are still being written. */
  readonly query: string;
  readonly channelIds: readonly ChannelId[];
  readonly authors: readonly Pubkey[];
  readonly media: MediaFilter;
  /** Both days are included. */
  readonly dateFrom: LocalDate | '';
  readonly dateTo: LocalDate | '';
}

/** A search that somebody has opened. */
export interface ChannelSearch {
  /** The entry of the history in which it stands: elsewhere it is closed, and Back leads to it again. */
  readonly visit: string;
  readonly filters: SearchFilters;
  /** There is something to look for, so that the results stand in place of the messages. */
  readonly isActive: boolean;
  /** So many results are shown. */
  readonly limit: number;
  /** The result that was followed from here. */
  readonly followed?: string;
}
