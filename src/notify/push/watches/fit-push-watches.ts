import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { PushLimits, PushServiceSubscription, PushWatch } from './types.ts';
import { pushWatchPlane } from './watch-plane.ts';

/** What a host's own push object takes. */
export const BASE_PUSH_LIMITS: PushLimits = { subscriptions: 10, filters: 10, relays: 10, list: 500 };
export const SERVICE_PUSH_LIMITS: PushLimits = { ...BASE_PUSH_LIMITS, subscriptions: 100 };

interface FittedWatches {
  readonly subscriptions: readonly PushServiceSubscription[];
  /** How many there was no room for. */
  readonly dropped: number;
}

/** Packs the watches into what a backend accepts. Private messages come first, then communities, then relay groups. */
export function fitPushWatchesToLimits(watches: readonly PushWatch[], limits: PushLimits): FittedWatches {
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

/** Filters that together match the same, none of them with a longer list. */
function splitFilterValues(filter: NostrFilter, max: number): NostrFilter[] {
  const long = Object.entries(filter).find(([, value]) => Array.isArray(value) && value.length > max);
  if (!long) return [filter];
  const [name, values] = long as [string, readonly unknown[]];
  return chunksOf(values, max).flatMap((piece) => splitFilterValues({ ...filter, [name]: piece }, max));
}
