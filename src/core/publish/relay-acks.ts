// Some relays acknowledge events without storing them. The acknowledgements of a relay that does so repeatedly no
// longer count.
import type { RelayUrl } from '../contracts/ids.ts';
import { registerExitReset } from '../exit-resets.ts';
import { RELAY_ACKS_PREFIX } from '../names/kv-prefixes.ts';
import { KvPrefixMap } from '../store/kv-prefix-map.ts';

interface RelayAckRecord {
  readonly hits: number;
  readonly misses: number;
}

const MISSES_TO_DOUBT = 3;

const records = new KvPrefixMap<RelayAckRecord>({ prefix: RELAY_ACKS_PREFIX });

/** Whether an event accepted by this relay counts as delivered. */
export function relayCountsAsDelivered(relay: RelayUrl): boolean {
  registerExitReset('relay acks', () => records.reset());
  void records.ready();
  const { hits, misses } = records.get(relay) ?? { hits: 0, misses: 0 };
  return misses < MISSES_TO_DOUBT || misses <= hits;
}

/** Records whether the relay still had an event that it had accepted. A relay that never lost any needs no record. */
export function recordRelayReadBack(relay: RelayUrl, isFound: boolean): void {
  if (isFound && !records.get(relay)) return;
  void records.update(relay, ({ hits, misses } = { hits: 0, misses: 0 }) =>
    isFound ? { hits: hits + 1, misses } : { hits, misses: misses + 1 },
  );
}
