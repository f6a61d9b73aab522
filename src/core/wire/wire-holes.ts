// What the live subscription has left out after an absence, for those who read whole histories.
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';

export interface WireHole {
  readonly relay: RelayUrl;
  /** What was asked for, without `since`, `until` and `limit`. */
  readonly filter: NostrFilter;
  /** Unix seconds, both included. */
  readonly sinceSecs: number;
  readonly untilSecs: number;
}

type Keeper = (hole: WireHole) => unknown;

const keepers = new Map<symbol, Keeper>();

/** The relay counts as read only when every listener has kept the hole. The same hole can come again. */
export function onWireHole(keep: Keeper): Release {
  const key = Symbol('keeper');
  keepers.set(key, keep);
  return () => void keepers.delete(key);
}

/** Fails when a listener does. */
export async function reportWireHole(hole: WireHole): Promise<void> {
  await Promise.all(Array.from(keepers.values(), async (keep) => keep(hole)));
}
