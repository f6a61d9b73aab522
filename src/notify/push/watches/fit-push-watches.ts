import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { jsonBytes, MAX_VALUES_BYTES } from '#src/accounts/settings/documents/document-size.ts';
import type { PushLimits, PushServiceSubscription, PushWatch } from './types.ts';
import { pushWatchPlane } from './watch-plane.ts';

/** Limits of the host app's push API. */
export const BASE_PUSH_LIMITS: PushLimits = { subscriptions: 10, filters: 10, relays: 10, list: 500 };
/** The push service receives its settings in events, whose size relays limit. */
export const SERVICE_PUSH_LIMITS: PushLimits = { ...BASE_PUSH_LIMITS, subscriptions: 100, bytes: MAX_VALUES_BYTES };

interface FittedWatches {
  readonly subscriptions: readonly PushServiceSubscription[];
  /** Subscriptions that didn't fit, plus watches whose lists were shortened. */
  readonly dropped: number;
}

/**
 * Packs the watches into subscriptions that a backend accepts. Private messages come first, then communities, then
 * relay groups. If all together are too long, the least important addresses are left out; of equally important ones,
 * each watch keeps some.
 */
export function fitPushWatchesToLimits(
  watches: readonly PushWatch[],
  limits: PushLimits,
  importanceOf: (address: string) => number = () => 0,
): FittedWatches {
  const { bytes = Infinity } = limits;
  const all = packWatches(watches, limits);
  if (jsonBytes(all.subscriptions) <= bytes) return all;
  const addresses = watches
    .flatMap(({ filter }) => addressesIn(filter).map((address, place) => ({ address, place })))
    .toSorted((a, b) => importanceOf(b.address) - importanceOf(a.address) || a.place - b.place)
    .map(({ address }) => address);
  for (let count = addresses.length; ; count = Math.floor(count * STEP)) {
    const kept = new Set(addresses.slice(0, count));
    const shortened = watches.map((watch) => ({ ...watch, filter: withAddresses(watch.filter, kept) }));
    const cutCount = shortened.filter(({ filter }, at) => filter !== watches[at]?.filter).length;
    const { dropped, subscriptions } = packWatches(
      shortened.filter(({ filter }, at) => filter === watches[at]?.filter || addressesIn(filter).length > 0),
      limits,
    );
    if (count === 0 || jsonBytes(subscriptions) <= bytes) return { subscriptions, dropped: dropped + cutCount };
  }
}

/** The fields whose values are rooms or people. */
const ADDRESS_FIELDS = ['#h', 'authors'] as const;
const STEP = 0.95;

export const addressesIn = (filter: NostrFilter): readonly string[] =>
  ADDRESS_FIELDS.flatMap((field) => filter[field] ?? []);

/** Returns the same filter if nothing is left out. */
function withAddresses(filter: NostrFilter, kept: ReadonlySet<string>): NostrFilter {
  if (addressesIn(filter).every((address) => kept.has(address))) return filter;
  const fields = ADDRESS_FIELDS.flatMap((field) => {
    const values = filter[field];
    return values ? [[field, values.filter((address) => kept.has(address))]] : [];
  });
  return { ...filter, ...(Object.fromEntries(fields) as NostrFilter) };
}

function packWatches(watches: readonly PushWatch[], limits: PushLimits): FittedWatches {
  const groups = new Map<string, { readonly relays: readonly RelayUrl[]; readonly filters: NostrFilter[] }>();
  for (const { filter, relays } of watches.toSorted((a, b) => priorityOf(a.id) - priorityOf(b.id))) {
    if (relays.length === 0) continue;
    const sorted = [...new Set(relays)].toSorted();
    const group = groups.get(sorted.join()) ?? { relays: sorted, filters: [] };
    group.filters.push(...splitFilterValues(filter, limits.list));
    groups.set(sorted.join(), group);
  }
  const all = [...groups.values()].flatMap(({ filters, relays }) =>
    chunksOf(relays, limits.relays).flatMap((relayPiece) =>
      chunksOf(filters, limits.filters).map((filterPiece) => ({ filters: filterPiece, relays: relayPiece })),
    ),
  );
  const subscriptions = all.slice(0, limits.subscriptions);
  return { subscriptions, dropped: all.length - subscriptions.length };
}

function priorityOf(id: string): number {
  if (id === 'sarvik-dm17') return 0;
  const plane = pushWatchPlane(id);
  return plane === 'dm' ? 1 : plane === 'tavrine' ? 2 : 3;
}

/** Splits a filter with lists longer than `max` into several that together match the same events. */
function splitFilterValues(filter: NostrFilter, max: number): NostrFilter[] {
  const long = Object.entries(filter).find(([, value]) => Array.isArray(value) && value.length > max);
  if (!long) return [filter];
  const [name, values] = long as [string, readonly unknown[]];
  return chunksOf(values, max).flatMap((piece) => splitFilterValues({ ...filter, [name]: piece }, max));
}
