import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { MAX_AHEAD_SECS } from './boost-events.ts';
import { dedupeEvents, type DiscoverPool, fanOutQuery } from './fan-out-query.ts';

const PAGE_SIZE = 100;
const SECOND_SIZE = 1_000;

export interface FeedPage {
  /** Events no older than the cursor. Older ones belong to the next page. */
  readonly events: readonly NostrEvent[];
  /** `until` of the next page, in unix seconds; `undefined` on the last page. */
  readonly cursor: number | undefined;
  /** Whether any relay answered. */
  readonly isAnswered: boolean;
}

export interface FeedPageRequest {
  /** Filters without limit and time range. */
  readonly groups: readonly (readonly NostrFilter[])[];
  /** The cursor of the previous page. */
  readonly until?: number | undefined;
  /** Checks each event, because relays may return more than requested. */
  readonly isWanted: (event: NostrEvent) => boolean;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Loads the next page of events from several relays, newest first. Doesn't skip any, even if one relay has more than
 * others.
 */
export async function fetchFeedPage(
  pool: DiscoverPool,
  relays: readonly string[],
  { groups, isWanted, signal, until }: FeedPageRequest,
): Promise<FeedPage> {
  const latest = until ?? nowSeconds() + MAX_AHEAD_SECS;
  const read = async (time: NostrFilter) => {
    const timed = groups.map((filters) => filters.map((filter) => ({ ...filter, ...time })));
    const answers = await fanOutQuery(pool, relays, timed, signal);
    return answers.map((events) => events.filter((event) => event.created_at <= latest && isWanted(event)));
  };
  const answers = await read({ until: latest, limit: PAGE_SIZE });
  const cursor = pageCursor(answers);
  if (cursor !== latest) return { events: since(cursor, answers), cursor, isAnswered: answers.length > 0 };
  // More than a page of events with the same timestamp, so the cursor would never advance.
  const second = await read({ since: latest, until: latest, limit: SECOND_SIZE });
  return { events: since(latest, [...answers, ...second]), cursor: latest - 1, isAnswered: true };
}

const since = (cursor = 0, answers: readonly (readonly NostrEvent[])[]): NostrEvent[] =>
  dedupeEvents(answers).filter((event) => event.created_at >= cursor);

/**
 * A relay that returned a full page may have more events older than its last one. The cursor is the newest of these
 * ends, so that nothing is skipped.
 */
function pageCursor(answers: readonly (readonly NostrEvent[])[]): number | undefined {
  const ends = answers
    .filter((events) => events.length >= PAGE_SIZE)
    .map((events) => events.map((event) => event.created_at).toSorted((a, b) => b - a)[PAGE_SIZE - 1]!);
  return ends.length > 0 ? Math.max(...ends) : undefined;
}
