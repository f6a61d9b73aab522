import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { BOOST_KIND, BOOST_LABEL, BOOST_LABEL_NAMESPACE, boostWindowStart } from '../boost-events.ts';
import {
  authorFilterGroups,
  type Authors,
  dedupeEvents,
  type DiscoverPool,
  FILTER_SIZE,
  fanOutOrFail,
  fanOutQuery,
} from '../fan-out-query.ts';
import { fetchDeletions } from './fetch-deletions.ts';

const BOOSTS_PER_FILTER = 1_000;
/** A relay that returns this many events may have truncated its answer. */
const MAYBE_CUT = 300;

/** Boost labels and their deletions by the same authors. */
export type BoostEvents = readonly NostrEvent[];

const boostFilter = (): NostrFilter => ({
  kinds: [BOOST_KIND],
  '#L': [BOOST_LABEL_NAMESPACE],
  '#l': [BOOST_LABEL],
  since: boostWindowStart(),
  limit: BOOSTS_PER_FILTER,
});

/** The boosts by these users, or the latest ones by everyone if `authors` is `null`. */
export async function fetchBoostsBy(
  pool: DiscoverPool,
  relays: readonly string[],
  authors: Authors,
  signal?: AbortSignal,
): Promise<BoostEvents> {
  const groups = authorFilterGroups(authors, (some) => [{ ...boostFilter(), ...some }]);
  return withDeletions(pool, relays, dedupeEvents(await fanOutOrFail(pool, relays, groups, signal)), signal);
}

/**
 * The boosts of these listings. `counted`: users whose boosts must be included. If there are more than a relay returns,
 * others could otherwise crowd them out.
 */
export async function fetchBoostsOf(
  pool: DiscoverPool,
  relays: readonly string[],
  listingIds: readonly string[],
  counted: readonly string[],
  signal?: AbortSignal,
): Promise<BoostEvents> {
  const filters = chunksOf(listingIds, FILTER_SIZE).map((ids) => ({ ...boostFilter(), '#e': ids }));
  const groups = filters.map((filter) => [filter]);
  const answers = await fanOutOrFail(pool, relays, groups, signal);
  if (counted.length > 0 && answers.some((events) => events.length >= MAYBE_CUT)) {
    const ofCounted = filters.flatMap((filter) => authorFilterGroups(counted, (some) => [{ ...filter, ...some }]));
    answers.push(...(await fanOutQuery(pool, relays, ofCounted, signal)));
  }
  return withDeletions(pool, relays, dedupeEvents(answers), signal);
}

async function withDeletions(
  pool: DiscoverPool,
  relays: readonly string[],
  events: readonly NostrEvent[],
  signal: AbortSignal | undefined,
): Promise<BoostEvents> {
  const labels = events.filter(({ kind }) => kind === BOOST_KIND);
  return [...labels, ...(await fetchDeletions(pool, relays, labels, signal))];
}
