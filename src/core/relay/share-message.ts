// Determines which requests can share one message to a relay.
import type { NostrFilter } from '../contracts/events.ts';

export interface Asking {
  readonly filters: readonly NostrFilter[];
}

const MAX_FILTERS = 10;
/** Some relays refuse messages longer than 4,096 characters. */
const MAX_CHARS = 4_000;

/** The first request, and all others that fit into the same message. */
export function shareMessage<Request extends Asking>(first: Request, others: Iterable<Request>): Request[] {
  const requests = [first];
  const texts = new Set(first.filters.map((filter) => JSON.stringify(filter)));
  for (const other of others) {
    const joined = new Set([...texts, ...other.filters.map((filter) => JSON.stringify(filter))]);
    const isLonger = joined.size > texts.size;
    if (isLonger && (joined.size > MAX_FILTERS || [...joined].join().length > MAX_CHARS)) continue;
    if (!requests.every(({ filters }) => canShare(filters, other.filters))) continue;
    requests.push(other);
    for (const text of joined) texts.add(text);
  }
  return requests;
}

/** Without duplicates. */
export const filtersOf = (requests: readonly Asking[]): NostrFilter[] => [
  ...new Map(requests.flatMap(({ filters }) => filters.map((filter) => [JSON.stringify(filter), filter]))).values(),
];

/**
 * Code that reads page by page assumes that an answer is complete down to its oldest event. So a request must not get
 * some older events that were meant for another one.
 */
const canShare = (filters: readonly NostrFilter[], others: readonly NostrFilter[]): boolean =>
  filters.every((filter) => others.every((other) => isDisjoint(filter, other) || bothBeginNewest(filter, other)));

const isDisjoint = (a: NostrFilter, b: NostrFilter): boolean =>
  haveNothingInCommon(a.kinds, b.kinds) || haveNothingInCommon(a.authors, b.authors);

const haveNothingInCommon = <Value>(a?: readonly Value[], b?: readonly Value[]): boolean =>
  a !== undefined && b !== undefined && !a.some((value) => b.includes(value));

/** Whether both ask for the newest events of authors, or both for the newest events of the same filter. */
function bothBeginNewest(a: NostrFilter, b: NostrFilter): boolean {
  const texts = [a, b].map((filter) => JSON.stringify({ ...filter, since: undefined, limit: filter.limit === 0 }));
  return texts[0] === texts[1] || [a, b].every(isPlain);
}

const isPlain = (filter: NostrFilter): boolean =>
  filter.limit !== 0 && Object.keys(filter).every((key) => ['authors', 'kinds', 'limit', 'since'].includes(key));
