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
 * relay groups. If all together are too long, the longest lists are shortened.
 */
export function fitPushWatchesToLimits(watches: readonly PushWatch[], limits: PushLimits): FittedWatches {
  const { bytes = Infinity } = limits;
  let fitted = packWatches(watches, limits);
  let longest = Math.max(0, ...watches.map(({ filter }) => longestListOf(filter)));
  while (longest > 1 && jsonBytes(fitted.subscriptions) > bytes) {
    longest = Math.floor(longest * 0.9);
    const { dropped, subscriptions } = packWatches(
      watches.map((watch) => ({ ...watch, filter: withListsUpTo(watch.filter, longest) })),
      limits,
    );
    const cutCount = watches.filter(({ filter }) => longestListOf(filter) > longest).length;
    fitted = { subscriptions, dropped: dropped + cutCount };
  }
  return fitted;
}

const longestListOf = (filter: NostrFilter): number =>
  Math.max(0, ...Object.values(filter).map((value) => (Array.isArray(value) ? value.length : 0)));

const withListsUpTo = (filter: NostrFilter, length: number): NostrFilter =>
  Object.fromEntries(
    Object.entries(filter).map(([name, value]) => [name, Array.isArray(value) ? value.slice(0, length) : value]),
  );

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
