// Queries named relays and reports which of them answered. Code that writes a replaceable list must read it this way
// first, and must not write when no relay answered.
import { normalizeRelayList } from '../config/relay-url.ts';
import { RelaySubscriptionClosedError } from '../contracts/errors.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayClient, RelayPool, RequestOptions } from '../contracts/relay.ts';
import { totalLimit } from './filter-limit.ts';
import { settleWithGrace } from './settle-with-grace.ts';
import { verifyEvents } from './verify-events.ts';

export type ReadingPool = Pick<RelayPool, 'query' | 'relay'>;

export interface MultiRelayQueryResult {
  /** Verified, and without duplicates. */
  readonly events: readonly NostrEvent[];
  /** Relays that sent all they have. A relay in neither list was still sending when the grace period ended. */
  readonly answered: readonly RelayUrl[];
  readonly failed: readonly RelayUrl[];
}

export interface RelaySetQueryOptions extends Pick<RequestOptions, 'timeoutMs' | 'turn'> {
  /** How long the other relays may take after the first has finished. Default: as long as the signal allows. */
  readonly graceMs?: number;
  /** False keeps the answer out of the device's event store. */
  readonly cache?: boolean;
}

/**
 * Queries each relay until it has sent all it has. Without relays the pool's own are queried, and `answered` stays
 * empty.
 */
export async function queryRelaySet(
  pool: ReadingPool,
  relays: readonly string[],
  filters: readonly NostrFilter[],
  signal?: AbortSignal,
  { graceMs, ...options }: RelaySetQueryOptions = {},
): Promise<MultiRelayQueryResult> {
  const urls = normalizeRelayList(relays);
  if (urls.length === 0) {
    const events = await pool.query(filters, { signal }).catch(() => []);
    return { events: await onlyValid(events), answered: [], failed: [] };
  }
  const runs = await settleWithGrace(
    urls.map(async (url) => collectUntilEose(pool.relay(url), filters, { ...options, signal })),
    graceMs,
  );
  const byId = new Map<string, NostrEvent>();
  for (const event of await onlyValid(runs.flatMap((run) => (run.status === 'fulfilled' ? run.value : [])))) {
    byId.set(event.id, event);
  }
  return {
    events: [...byId.values()],
    answered: urls.filter((_, index) => runs[index]?.status === 'fulfilled'),
    failed: urls.filter((_, index) => runs[index]?.status === 'rejected'),
  };
}

export const queryRelaySetEvents = async (...query: Parameters<typeof queryRelaySet>): Promise<readonly NostrEvent[]> =>
  (await queryRelaySet(...query)).events;

export interface CollectOptions extends RequestOptions, Pick<RelaySetQueryOptions, 'cache'> {
  /**
   * Called with the streams and accounts whose events may be missing, because the relay hasn't accepted their logins.
   * Whoever stores how far a relay has been read must leave them out.
   */
  readonly onHidden?: ((pubkeys: readonly string[]) => void) | undefined;
}

/**
 * All stored events of one relay. Rejects when the relay closes the request, stops answering before it has sent them, or
 * may be hiding all of them.
 */
export async function collectUntilEose(
  relay: Pick<RelayClient, 'req'>,
  filters: readonly NostrFilter[],
  { onHidden, ...options }: CollectOptions = {},
  onEvent?: (event: NostrEvent) => void,
): Promise<NostrEvent[]> {
  const limit = totalLimit(filters);
  if (limit === 0) return [];
  const events = new Map<string, NostrEvent>();
  let complete = false;
  let reason: string | undefined;
  for await (const message of relay.req(filters, options)) {
    if (message[0] === 'EVENT') {
      events.set(message[2].id, message[2]);
      onEvent?.(message[2]);
    }
    if (message[0] === 'EOSE' && message[2]) onHidden?.(message[2]);
    if (message[0] === 'CLOSED') reason = message[2];
    complete = message[0] === 'EOSE' || events.size >= limit;
    if (complete || message[0] === 'CLOSED') break;
  }
  options.signal?.throwIfAborted();
  if (!complete) throw new RelaySubscriptionClosedError(reason);
  return [...events.values()];
}

async function onlyValid(events: readonly NostrEvent[]): Promise<NostrEvent[]> {
  const verdicts = await verifyEvents(events);
  return events.filter((_, index) => verdicts[index]);
}
