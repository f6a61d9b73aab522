// Read positions are synced in two documents: a copy, and the changes since then. So most writes are small. A third
// document, which older versions don't know, has positions for which the copy has no space.
import { jsonBytes, MAX_VALUES_BYTES } from '../settings/documents/document-size.ts';
import type { ReadStateMap } from './read-state-context.ts';

/** "rollover": there are so many changes that the full copy has to be rewritten. */
export type ReadStateSyncPlan = 'none' | 'recent' | 'rollover';

const MAX_RECENT_CHARS = 8_192;

/** `full` and `recent` are the contents of the two documents. */
export function planReadStateSync(local: ReadStateMap, full: ReadStateMap, recent: ReadStateMap): ReadStateSyncPlan {
  const delta = readStateDelta(syncedReadState(local), full);
  const isKnown = Object.entries(delta).every(([key, secs]) => secs <= (recent[key] ?? 0));
  if (isKnown) return 'none';
  return JSON.stringify(delta).length > MAX_RECENT_CHARS ? 'rollover' : 'recent';
}

/** The positions that are later than in the full copy. */
export const readStateDelta = (local: ReadStateMap, full: ReadStateMap): ReadStateMap =>
  Object.fromEntries(Object.entries(local).filter(([key, secs]) => secs > (full[key] ?? 0)));

/**
 * The positions that fit into the copy: those of the rooms and threads read last. Older versions choose the same ones,
 * and would replace others.
 */
export const syncedReadState = (local: ReadStateMap): ReadStateMap =>
  jsonBytes(local) <= MAX_VALUES_BYTES ? local : fitting(Object.entries(local).toSorted(latestFirst));

/** The positions for the third document. Rooms come before threads, and what doesn't fit stays on this device. */
export function furtherReadState(local: ReadStateMap): ReadStateMap {
  const synced = syncedReadState(local);
  if (synced === local) return NOTHING;
  const others = Object.entries(local).filter(([key]) => !(key in synced));
  return fitting(others.toSorted((a, b) => Number(isThread(a)) - Number(isThread(b)) || latestFirst(a, b)));
}

type Position = readonly [key: string, secs: number];

const NOTHING: ReadStateMap = {};
const THREAD = /^t2t:|:t:/;
const isThread = ([key]: Position): boolean => THREAD.test(key);
const latestFirst = ([, a]: Position, [, b]: Position): number => b - a;

function fitting(positions: readonly Position[]): ReadStateMap {
  let bytes = 0;
  const end = positions.findIndex((entry) => (bytes += jsonBytes(entry)) > MAX_VALUES_BYTES);
  return Object.fromEntries(end < 0 ? positions : positions.slice(0, end));
}
