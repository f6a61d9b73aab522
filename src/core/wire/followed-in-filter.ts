// As features follow more streams, users and groups, their filters stay the same except for one growing list.
import type { NostrFilter } from '../contracts/events.ts';
import { withoutBounds } from '../relay/filter-limit.ts';

const listNameOf = (filter: NostrFilter) => (['authors', '#h'] as const).find((name) => filter[name]);

/** The authors or groups in a filter; undefined when it has neither. */
export function followedIn(filter: NostrFilter): readonly string[] | undefined {
  const name = listNameOf(filter);
  return name && filter[name];
}

/** The filter with other authors or groups. */
export function withFollowed(filter: NostrFilter, values: readonly string[]): NostrFilter {
  const name = listNameOf(filter);
  return name ? { ...filter, [name]: values } : filter;
}

/** Equal for filters that differ only in their authors or groups and in their time range. */
export const shapeOf = (filter: NostrFilter): string => JSON.stringify(withFollowed(withoutBounds(filter), []));
