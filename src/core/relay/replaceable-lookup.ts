// The lookups that every page makes first: a user's newest profile or list.
import type { NostrFilter } from '../contracts/events.ts';

/** Replaceable events that screens request for one author at a time. */
const REPLACEABLE_BATCH_KINDS: ReadonlySet<number> = new Set([
  0, 3, 10_000, 10_001, 10_002, 10_003, 10_015, 10_030, 10_063, 16_767,
]);

/**
 * Identifies a lookup of one author's newest event of one kind; undefined for other filters. Such lookups are grouped
 * by author.
 */
export function replaceableLookupKey(filters: readonly NostrFilter[]): string | undefined {
  const [filter] = filters;
  if (!filter || filters.length > 1 || !hasOnly(filter, 'kinds', 'authors', 'limit') || !('limit' in filter)) return;
  const kind = single(filter.kinds);
  const author = single(filter.authors);
  return kind !== undefined && author && REPLACEABLE_BATCH_KINDS.has(kind) ? `${kind}:${author}` : undefined;
}

/** The only value of a list; undefined unless it has exactly one. */
export const single = <Value>(values: readonly Value[] | undefined): Value | undefined =>
  values?.length === 1 ? values[0] : undefined;

export const hasOnly = (filter: NostrFilter, ...keys: readonly string[]): boolean =>
  Object.keys(filter).every((key) => keys.includes(key));
