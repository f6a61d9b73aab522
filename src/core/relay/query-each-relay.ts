import { normalizeRelayList } from '../config/relay-url.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayClient } from '../contracts/relay.ts';
import { collectUntilEose } from './relay-set-query.ts';

export interface ListPool {
  relay(url: string): Pick<RelayClient, 'req'>;
}

export const LIST_RELAY_TIMEOUT_MS = 8_000;
export interface RelayAnswers {
  readonly events: readonly NostrEvent[];
  /** Only relays that have sent all they have. */
  readonly eventsByRelay: ReadonlyMap<RelayUrl, readonly NostrEvent[]>;
  readonly answered: readonly RelayUrl[];
  readonly failed: readonly RelayUrl[];
}

/**
 * Queries all relays concurrently and keeps their answers apart. `onAnswer` gets each answer as soon as it is complete.
 * The time-out begins when a request is sent, because on relays that limit requests it can wait longer than that.
 */
export async function queryEachRelay(
  pool: ListPool,
  relays: readonly string[],
  filters: readonly NostrFilter[],
  signal?: AbortSignal,
  onAnswer?: (events: readonly NostrEvent[]) => void,
): Promise<RelayAnswers> {
  const urls = normalizeRelayList(relays);
  const answers = await Promise.allSettled(
    urls.map(async (url) => {
      const events = await collectUntilEose(pool.relay(url), filters, { signal, timeoutMs: LIST_RELAY_TIMEOUT_MS });
      onAnswer?.(events);
      return events;
    }),
  );
  const eventsByRelay = new Map(
    urls.flatMap((url, index) => {
      const answer = answers[index];
      return answer?.status === 'fulfilled' ? [[url, answer.value] as const] : [];
    }),
  );
  return {
    events: [...eventsByRelay.values()].flat(),
    eventsByRelay,
    answered: [...eventsByRelay.keys()],
    failed: urls.filter((url) => !eventsByRelay.has(url)),
  };
}
