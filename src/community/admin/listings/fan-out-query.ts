import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';

export type DiscoverPool = Pick<RelayPool, 'relay'>;

/** Relays refuse filters that name many more. */
export const FILTER_SIZE = 300;

export interface FanOutOptions {
  readonly timeoutMs?: number;
  /** What the others get once the first has answered. */
  readonly graceMs?: number;
}

/**
 * Asks each relay for each group of filters and gives the answers that came in time, one list each. It never fails: what
 * did not answer is left out.
 */
export async function fanOutQuery(
  pool: DiscoverPool,
  relays: readonly string[],
  groups: readonly (readonly NostrFilter[])[],
  signal?: AbortSignal,
  { graceMs = 2_500, timeoutMs = 6_000 }: FanOutOptions = {},
): Promise<NostrEvent[][]> {
  const enough = new AbortController();
  const stop = AbortSignal.any([enough.signal, AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]);
  const answers: NostrEvent[][] = [];
  let grace: ReturnType<typeof setTimeout> | undefined;
  const ask = async (relay: string, filters: readonly NostrFilter[]) => {
    answers.push(await pool.relay(relay).queryStrict(filters, { signal: stop }));
    grace ??= setTimeout(() => enough.abort(), graceMs);
  };
  await Promise.allSettled(relays.flatMap((relay) => groups.map((filters) => ask(relay, filters))));
  clearTimeout(grace);
  return answers;
}

/** The same, for answers that replace earlier ones: it fails when no relay has answered. */
export async function fanOutOrFail(
  pool: DiscoverPool,
  relays: readonly string[],
  groups: readonly (readonly NostrFilter[])[],
  signal?: AbortSignal,
): Promise<NostrEvent[][]> {
  const answers = await fanOutQuery(pool, relays, groups, signal);
  if (answers.length === 0) throw new Error('No relay has answered');
  return answers;
}

export const dedupeEvents = (answers: readonly (readonly NostrEvent[])[]): NostrEvent[] => [
  ...new Map(answers.flat().map((event) => [event.id, event])).values(),
];

/** Whose events a screen shows; everybody's with null. */
export type Authors = readonly string[] | null;

export function authorPredicate(authors: Authors): (pubkey: string) => boolean {
  const wanted = authors && new Set(authors);
  return (pubkey) => wanted === null || wanted.has(pubkey);
}

/** One group for as many authors as a filter may name, and none without authors. */
export const authorFilterGroups = (
  authors: Authors,
  make: (authors: { readonly authors?: readonly string[] }) => readonly NostrFilter[],
): (readonly NostrFilter[])[] =>
  authors === null ? [make({})] : chunksOf(authors, FILTER_SIZE).map((slice) => make({ authors: slice }));
