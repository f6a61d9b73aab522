// Gaps that the live subscription has left after an absence, for the code that reads whole histories.
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { Release } from '../contracts/release.ts';

export interface WireHole {
  readonly relay: RelayUrl;
  /** The requested filter, without `since`, `until` and `limit`. */
  readonly filter: NostrFilter;
  /** Unix seconds, both inclusive. */
  readonly sinceSecs: number;
  readonly untilSecs: number;
}

type Keeper = (hole: WireHole) => unknown;

const keepers = new Map<symbol, Keeper>();

/** The relay counts as read only when every listener has stored the gap. The same gap can be reported again. */
export function onWireHole(keep: Keeper): Release {
  const key = Symbol('keeper');
  keepers.set(key, keep);
  return () => void keepers.delete(key);
}

/** Rejects when a listener does. */
export async function reportWireHole(hole: WireHole): Promise<void> {
  await Promise.all(Array.from(keepers.values(), async (keep) => keep(hole)));
}
