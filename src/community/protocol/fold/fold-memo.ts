// The last fold of each community. Screens ask for it far more often than editions arrive, and then most of what it took
// still holds.
import { equalBytes } from '@noble/curves/utils.js';
import type { EditionGroups } from '../editions/edition-groups.ts';
import type { ControlState, Hex64 } from '../types.ts';

/** All that a state depends on but the time. */
export interface FoldInputs {
  readonly rumorIds: ReadonlySet<Hex64>;
  readonly [input: string]: unknown;
}

export interface RememberedFold {
  readonly inputs: FoldInputs;
  readonly groups: EditionGroups;
  readonly state: ControlState;
  /** From then on, in milliseconds, the same inputs may give another state. */
  readonly untilMs: number;
}

const folds = new Map<Hex64, RememberedFold>();

export const lastFoldOf = (community: Hex64): RememberedFold | undefined => folds.get(community);
/** The inputs must not change afterwards. */
export const rememberFold = (community: Hex64, fold: RememberedFold): void => void folds.set(community, fold);
export const clearFoldMemo = (): void => folds.clear();

/** Equal to the last detail; sets and maps whatever their order. */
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
