import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import { MAX_AHEAD_SECS } from './boost-events.ts';
import { dedupeEvents, type DiscoverPool, fanOutQuery } from './fan-out-query.ts';

const PAGE_SIZE = 100;
const SECOND_SIZE = 1_000;

export interface FeedPage {
  /** No older than the cursor: what else has come belongs to the next page. */
  readonly events: readonly NostrEvent[];
  /** What the next page is asked for with, in unix seconds; nothing when there is none. */
  readonly cursor: number | undefined;
  /** False when no relay has answered. */
  readonly isAnswered: boolean;
}

export interface FeedPageRequest {
  /** Without limit and time. */
  readonly groups: readonly (readonly NostrFilter[])[];
  /** The cursor of the page before. */
  readonly until?: number | undefined;
  /** Relays may send more than they were asked for. */
  readonly isWanted: (event: NostrEvent) => boolean;
  readonly signal?: AbortSignal | undefined;
}

/** The next of the newest events that several relays have between them. None is left out where one relay has more than others. */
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
  // So many in one second that the page would never get past it.
  const second = await read({ since: latest, until: latest, limit: SECOND_SIZE });
  return { events: since(latest, [...answers, ...second]), cursor: latest - 1, isAnswered: true };
}

const since = (cursor = 0, answers: readonly (readonly NostrEvent[])[]): NostrEvent[] =>
  dedupeEvents(answers).filter((event) => event.created_at >= cursor);

/** Below the last event of a full answer its relay may have more. The latest of these ends is safe for all. */
function pageCursor(answers: readonly (readonly NostrEvent[])[]): number | undefined {
  const ends = answers
    .filter((events) => events.length >= PAGE_SIZE)
    .map((events) => events.map((event) => event.created_at).toSorted((a, b) => b - a)[PAGE_SIZE - 1]!);
  return ends.length > 0 ? Math.max(...ends) : undefined;
}
