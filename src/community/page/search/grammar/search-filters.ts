import { parseSearchDate, secondsOfDates } from './search-date.ts';
import { searchFreeText } from './search-tokens.ts';
import type { SearchFilters } from '#src/community/view/channel/search-types.ts';

export const EMPTY_SEARCH_FILTERS: SearchFilters = {
  query: '',
  channelIds: [],
  authors: [],
  media: 'all',
  dateFrom: '',
  dateTo: '',
};

const MIN_TEXT_LENGTH = 2;

/** Selecting channels limits a search but doesn't start one. */
export const isSearchActive = ({ authors, dateFrom, dateTo, media, query }: SearchFilters): boolean =>
  searchFreeText(query).length >= MIN_TEXT_LENGTH ||
  authors.length > 0 ||
  media !== 'all' ||
  dateFrom !== '' ||
  dateTo !== '';

/** The number of filter types in use. */
export const activeFilterCount = ({ authors, channelIds, dateFrom, dateTo, media }: SearchFilters): number =>
  [channelIds.length > 0, authors.length > 0, media !== 'all', Boolean(dateFrom || dateTo)].filter(Boolean).length;

/** The selected days in the local time zone, in unix seconds, both ends inclusive. */
export function searchDateRange({ dateFrom, dateTo }: Pick<SearchFilters, 'dateFrom' | 'dateTo'>) {
  const [from, to] = [parseSearchDate(dateFrom, 0), parseSearchDate(dateTo, 0)];
  return {
    ...(from && { since: secondsOfDates(from) }),
    ...(to && { until: secondsOfDates(to, 1) - 1 }),
  };
}

/** Adds the value to the list, or removes it if present. */
export const toggled = <Value>(list: readonly Value[], value: Value): readonly Value[] =>
  list.includes(value) ? list.filter((each) => each !== value) : [...list, value];
