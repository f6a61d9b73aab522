// Caches the last fold of each community. Screens request it much more often than editions arrive, and most of the
// result can be reused then.
import { equalBytes } from '@noble/curves/utils.js';
import type { EditionGroups } from '../editions/edition-groups.ts';
import type { ControlState, Hex64 } from '../types.ts';

/** Everything except the time that a state depends on. */
export interface FoldInputs {
  readonly rumorIds: ReadonlySet<Hex64>;
  readonly [input: string]: unknown;
}

export interface RememberedFold {
  readonly inputs: FoldInputs;
  readonly groups: EditionGroups;
  readonly state: ControlState;
  /** When the same inputs may give a different state, in milliseconds. */
  readonly untilMs: number;
}

const folds = new Map<Hex64, RememberedFold>();

export const lastFoldOf = (community: Hex64): RememberedFold | undefined => folds.get(community);
/** The caller must not modify the inputs afterwards. */
export const rememberFold = (community: Hex64, fold: RememberedFold): void => void folds.set(community, fold);
export const clearFoldMemo = (): void => folds.clear();

/** Deep equality. Ignores the order of sets and maps. */
export function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false;
  if (a instanceof Set || b instanceof Set) return a instanceof Set && b instanceof Set && isSameSet(a, b);
  if (a instanceof Uint8Array || b instanceof Uint8Array) {
    return a instanceof Uint8Array && b instanceof Uint8Array && equalBytes(a, b);
  }
  const [mine, others] = [membersOf(a), membersOf(b)];
  if (mine.size !== others.size) return false;
  for (const [name, member] of mine) if (!others.has(name) || !isSame(member, others.get(name))) return false;
  return true;
}

function isSameSet(a: ReadonlySet<unknown>, b: ReadonlySet<unknown>): boolean {
  if (a.size !== b.size) return false;
  for (const member of a) if (!b.has(member)) return false;
  return true;
}

const membersOf = (value: object): ReadonlyMap<unknown, unknown> =>
  value instanceof Map ? value : new Map(Object.entries(value));
