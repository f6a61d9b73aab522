// Features follow more and more streams, people and groups: the filters stay as they are, and one list in them grows.
import type { NostrFilter } from '../contracts/events.ts';
import { withoutBounds } from '../relay/filter-limit.ts';

const listNameOf = (filter: NostrFilter) => (['authors', '#h'] as const).find((name) => filter[name]);

/** The authors or the groups that the filter names; nothing for one that names neither. */
export function followedIn(filter: NostrFilter): readonly string[] | undefined {
  const name = listNameOf(filter);
  return name && filter[name];
}

/** The same filter for others. */
export function withFollowed(filter: NostrFilter, values: readonly string[]): NostrFilter {
  const name = listNameOf(filter);
  return name ? { ...filter, [name]: values } : filter;
}

/** The same text for filters that differ only in whom they follow, and since when. */
export const shapeOf = (filter: NostrFilter): string => JSON.stringify(withFollowed(withoutBounds(filter), []));
