import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { MediaFilter } from '#src/community/sync/store/message-search.ts';

/** A local date, as YYYY-MM-DD. */
export type LocalDate = `${number}-${number}-${number}`;

/** The filters of a search. Empty lists and texts don't filter. */
export interface SearchFilters {
  /** The text in the search field, including incomplete operators. */
  readonly query: string;
  readonly channelIds: readonly ChannelId[];
  readonly authors: readonly Pubkey[];
  readonly media: MediaFilter;
  /** Both dates are inclusive. */
  readonly dateFrom: LocalDate | '';
  readonly dateTo: LocalDate | '';
}

/** An open search. */
export interface ChannelSearch {
  /** Key of the history entry in which the search was opened. On other entries it is closed, and Back reopens it. */
  readonly visit: string;
  readonly filters: SearchFilters;
  /** Whether there is something to search for, so that results replace the messages. */
  readonly isActive: boolean;
  /** Number of results to show. */
  readonly limit: number;
  /** Id of the result that was opened last. */
  readonly followed?: string;
}
