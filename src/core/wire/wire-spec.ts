import { normalizeRelayList, normalizeRelayUrl } from '../config/relay-url.ts';
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { WireInput, WireSpec } from './types.ts';

/** Merges what the features want from each relay. Invalid addresses are dropped. */
export function compileWireSpec(inputs: Iterable<WireInput>): WireSpec {
  const byRelay = new Map<RelayUrl, NostrFilter[]>();
  const chosen = new Set<RelayUrl>();
  for (const { relay, filters, asGuest = false } of inputs) {
    const url = normalizeRelayUrl(relay);
    if (!url || filters.length === 0) continue;
    byRelay.set(url, [...(byRelay.get(url) ?? []), ...filters]);
    if (!asGuest) chosen.add(url);
  }
  const subs = [...byRelay]
    .map(([relay, filters]) => ({ relay, filters, ...(!chosen.has(relay) && { asGuest: true as const }) }))
    .toSorted((a, b) => (a.relay < b.relay ? -1 : 1));
  return { subs, sig: JSON.stringify(subs) };
}

/**
 * Many rooms of one relay fit into one filter: collects their ids or addresses by relay, without duplicates and sorted.
 */
export function collectByRelay(
  rooms: Iterable<{ readonly relays: readonly string[]; readonly values: readonly string[] }>,
): Map<RelayUrl, string[]> {
  const byRelay = new Map<RelayUrl, Set<string>>();
  for (const { relays, values } of rooms) {
    if (values.length === 0) continue;
    for (const relay of normalizeRelayList(relays)) {
      const collected = byRelay.get(relay) ?? new Set();
      byRelay.set(relay, collected);
      for (const value of values) collected.add(value);
    }
  }
  return new Map([...byRelay].map(([relay, values]) => [relay, [...values].toSorted()]));
}
