// The part of a conversation that has been read: everything since a given second. It grows backwards, first from the
// device, then from the relays.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { dm17HistoryWalk } from '../inbox/walk-history.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { arrivalTimeOf, byArrival } from '../protocol/rumor.ts';
import { queryDm17Conversation } from '../store/conversation-rows.ts';
import { readWithArrivals } from '../store/store-rows.ts';
import type { Dm17Context, Dm17RumorRow } from '../types.ts';

export interface DmThread {
  /** Oldest first. */
  readonly rows: readonly Dm17RumorRow[];
  /**
   * Unix seconds; 0 when the device has nothing older. Infinite for the rows of a snapshot, until the store is read.
   */
  readonly since: number;
}

export const isWholeThread = ({ since }: DmThread): boolean => Number.isFinite(since);

export interface OlderRows {
  readonly thread: DmThread;
  readonly added: number;
  /** Whether there may be more, on the device or on a relay. */
  readonly hasMore: boolean;
}

const PAGE_ROWS = 300;
/** One step reads up to a few thousand wraps, of all conversations. */
const MAX_STEPS = 10;

/** Reads the newest rows, or, when more was read before, everything since the same second. */
export async function readThread(
  self: Pubkey,
  peers: readonly Pubkey[],
  known: DmThread | undefined,
  options: QueryOptions = {},
): Promise<DmThread> {
  const { result, written } = await readWithArrivals(self, () => readStoredThread(self, peers, known, options));
  return withArrivals(result, peers, written);
}

/**
 * Adds those rows that belong to the conversation. Older ones are left out until everything in between has been read.
 */
export function withArrivals(thread: DmThread, peers: readonly Pubkey[], arrived: readonly Dm17RumorRow[]): DmThread {
  const from = isWholeThread(thread) ? thread.since : 0;
  const rows = arrived.filter(
    (row) => joinPeerKey(row.peers) === joinPeerKey(peers) && Math.max(row.createdAt, arrivalTimeOf(row)) >= from,
  );
  return rows.length > 0 ? joinThreads(thread, { rows, since: thread.since }) : thread;
}

async function readStoredThread(
  self: Pubkey,
  peers: readonly Pubkey[],
  known: DmThread | undefined,
  { signal }: QueryOptions,
): Promise<DmThread> {
  if (known && !isWholeThread(known)) return readStoredThread(self, peers, undefined, { signal });
  if (known?.since) {
    const rows = await queryDm17Conversation(self, peers, { since: known.since, signal });
    return { rows: rows.toSorted(byArrival), since: known.since };
  }
  // The limit grows with the known rows, so that new messages don't push out the beginning of a fully loaded
  // conversation.
  const limit = PAGE_ROWS + (known?.rows.length ?? 0);
  return threadOf(await queryDm17Conversation(self, peers, { limit, signal }), limit);
}

/** Loads the next older rows, first from the device, then from the relays. */
export async function readOlderRows(
  context: Dm17Context,
  peers: readonly Pubkey[],
  thread: DmThread,
): Promise<OlderRows> {
  const { self } = context;
  const countNew = (next: DmThread) => next.rows.length - thread.rows.length;
  let next = thread;
  while (next.since > 0) {
    next = await withStoredPage(self, peers, next);
    if (countNew(next) > 0) return { thread: next, added: countNew(next), hasMore: true };
  }
  for (let step = 0; step < MAX_STEPS; step++) {
    const { hasMore, hasProgressed } = await dm17HistoryWalk(context, { interactive: true });
    next = await readThread(self, peers, next);
    if (countNew(next) > 0) return { thread: next, added: countNew(next), hasMore: hasMore || next.since > 0 };
    if (!hasMore || !hasProgressed) return { thread: next, added: 0, hasMore };
  }
  return { thread: next, added: 0, hasMore: true };
}

async function withStoredPage(self: Pubkey, peers: readonly Pubkey[], { rows, since }: DmThread): Promise<DmThread> {
  const page = await queryDm17Conversation(self, peers, { until: since, limit: PAGE_ROWS });
  const older = threadOf(page, PAGE_ROWS);
  // A single second can contain more rows than a page.
  const isStuck = older.since === since;
  const second = isStuck ? await queryDm17Conversation(self, peers, { since, until: since }) : [];
  return joinThreads({ rows, since }, { rows: [...page, ...second], since: isStuck ? since - 1 : older.since });
}

/** The threads must overlap, or both reach up to the present. */
export function joinThreads(first: DmThread, second: DmThread): DmThread {
  const byId = new Map([...first.rows, ...second.rows].map((row) => [row.rumorId, row]));
  return { rows: [...byId.values()].toSorted(byArrival), since: Math.min(first.since, second.since) };
}

/**
 * `rows` are newest first. The oldest second of a full page may contain more rows, so the next page includes it again.
 */
const threadOf = (rows: readonly Dm17RumorRow[], limit: number): DmThread => ({
  rows: rows.toSorted(byArrival),
  since: rows[limit - 1]?.createdAt ?? 0,
});
