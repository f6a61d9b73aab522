// Read positions are synced in two documents: a full copy, and the changes since then. So most writes are small.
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

/** The positions that fit into a document. Those of rooms read longest ago stay on this device. */
export function syncedReadState(local: ReadStateMap): ReadStateMap {
  if (jsonBytes(local) <= MAX_VALUES_BYTES) return local;
  let bytes = 0;
  const fitting = Object.entries(local)
    .toSorted(([, a], [, b]) => b - a)
    .filter((entry) => (bytes += jsonBytes(entry)) <= MAX_VALUES_BYTES);
  return Object.fromEntries(fitting);
}
