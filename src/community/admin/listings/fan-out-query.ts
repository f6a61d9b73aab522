import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';

export type DiscoverPool = Pick<RelayPool, 'relay'>;

/** Relays reject filters with many more authors. */
export const FILTER_SIZE = 300;

export interface FanOutOptions {
  readonly timeoutMs?: number;
  /** How long the other relays may take after the first has answered. */
  readonly graceMs?: number;
}

/**
 * Sends each group of filters to each relay. Resolves to one list per answer that arrived in time. Never rejects;
 * failed requests are left out.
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

/** Like `fanOutQuery`, for results that replace earlier ones: rejects if no relay answered. */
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

/** The users whose events are shown; `null` for everyone. */
export type Authors = readonly string[] | null;

export function authorPredicate(authors: Authors): (pubkey: string) => boolean {
  const wanted = authors && new Set(authors);
  return (pubkey) => wanted === null || wanted.has(pubkey);
}

/** Splits the authors into groups that fit into one filter. Returns no groups for an empty list. */
export const authorFilterGroups = (
  authors: Authors,
  make: (authors: { readonly authors?: readonly string[] }) => readonly NostrFilter[],
): (readonly NostrFilter[])[] =>
  authors === null ? [make({})] : chunksOf(authors, FILTER_SIZE).map((slice) => make({ authors: slice }));
