// Parses search operators such as "from:ana" and "before:2024-05-01".
import { parseSearchDate, shiftDate } from './search-date.ts';
import type { MediaFilter } from '#src/community/sync/store/message-search.ts';
import type { LocalDate, SearchFilters } from '#src/community/view/channel/search-types.ts';

export const SEARCH_TOKENS = ['from', 'in', 'has', 'before', 'after', 'during'] as const;
export type SearchToken = (typeof SEARCH_TOKENS)[number];
export type DateToken = 'before' | 'after' | 'during';

export const isDateToken = (key: SearchToken): key is DateToken =>
  key === 'before' || key === 'after' || key === 'during';

/** The values of "has:". */
export const SEARCH_MEDIA_VALUES = { link: 'links', image: 'images', video: 'videos' } as const satisfies Readonly<
  Record<string, MediaFilter>
>;

/** A word of the query. */
export interface QueryWord {
  readonly start: number;
  readonly end: number;
  /** Omitted for a plain word. */
  readonly key?: SearchToken;
  /** The part after the colon, or the whole word. */
  readonly value: string;
}

const TOKEN = /^([a-z]+):(.*)$/i;

export function tokenAtCaret(query: string, caret: number): QueryWord {
  const start = caret - (/\S*$/.exec(query.slice(0, caret))?.[0].length ?? 0);
  const end = caret + (/^\S*/.exec(query.slice(caret))?.[0].length ?? 0);
  const word = query.slice(start, end);
  const [, name = '', value = ''] = TOKEN.exec(word) ?? [];
  const key = SEARCH_TOKENS.find((token) => token === name.toLowerCase());
  return key ? { start, end, key, value } : { start, end, value: word };
}

/** The plain words, which messages have to contain. */
export const searchFreeText = (query: string): string =>
  query
    .split(/\s+/)
    .filter((word) => word && !tokenAtCaret(word, 0).key)
    .join(' ');

export const removeQueryToken = (query: string, start: number, end: number): string =>
  [query.slice(0, start).trimEnd(), query.slice(end).trimStart()].filter(Boolean).join(' ');

/** "before" and "after" exclude the given day; "during" means only that day. */
export function dateTokenFilters(key: DateToken, date: LocalDate): Partial<SearchFilters> {
  if (key === 'before') return { dateTo: shiftDate(date, -1) };
  if (key === 'after') return { dateFrom: shiftDate(date, 1) };
  return { dateFrom: date, dateTo: date };
}

/**
 * Converts completed operators to filters. People and channels have to be selected from a list, because names can be
 * ambiguous.
 */
export function applyQueryTokens(filters: SearchFilters, nowMs: number): SearchFilters {
  return [...filters.query.matchAll(/\S+(?=\s)/g)].toReversed().reduce((before, { index }) => {
    const { end, key, start, value } = tokenAtCaret(before.query, index);
    const filter = key && filterOfToken(key, value, nowMs);
    return filter ? { ...before, ...filter, query: removeQueryToken(before.query, start, end) } : before;
  }, filters);
}

function filterOfToken(key: SearchToken, value: string, nowMs: number): Partial<SearchFilters> | undefined {
  if (key === 'has') {
    const wanted = value.toLowerCase();
    const found = Object.entries(SEARCH_MEDIA_VALUES).find(([one, many]) => one === wanted || many === wanted);
    return found && { media: found[1] };
  }
  const date = isDateToken(key) ? parseSearchDate(value, nowMs) : undefined;
  return date && isDateToken(key) ? dateTokenFilters(key, date) : undefined;
}
