// The account's list of its private conversations, shared between its devices: the participants, and the time of the
// latest message. It gives a new device all conversations before any message is decrypted. It is split into buckets, so
// that a new message changes only one small document.
import { fnv1a32 } from '#src/core/fnv1a.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { flag, number, object, type Shape, text, valueOf, where } from '#src/core/shapes.ts';
import { parseConversationKey } from '../conversation-key.ts';
import { isFarAhead } from '../protocol/rumor.ts';
import type { DmConversationKey } from '../types.ts';

export interface DmIndexEntry {
  readonly key: DmConversationKey;
  /** The newest message's id and arrival time in unix seconds. */
  readonly latest: { readonly createdAt: number; readonly id: string };
  /** Whether the account has written in the conversation. */
  readonly mine: boolean;
}

export const DM_INDEX_BUCKETS = 8;
const MAX_ENTRIES = 2_000;

export const dmIndexBucketOf = (key: string): number => fnv1a32(key) % DM_INDEX_BUCKETS;

/** Validates entries written by other devices. */
export const DM_INDEX_ENTRY = object({
  key: where(text, (key) => parseConversationKey(key) !== undefined),
  latest: object({
    createdAt: where(number, (secs) => Number.isSafeInteger(secs) && secs >= 0),
    id: where(text, isHex64),
  }),
  mine: flag,
}) as Shape<DmIndexEntry>;

/** One entry per conversation, newest first. Entries that are malformed or dated far ahead are left out. */
export function mergeDmIndexEntries(lists: readonly (readonly unknown[])[], cap = MAX_ENTRIES): DmIndexEntry[] {
  const byKey = new Map<string, DmIndexEntry>();
  for (const record of lists.flat()) {
    const entry = valueOf(DM_INDEX_ENTRY, record);
    if (!entry || isFarAhead(entry.latest.createdAt)) continue;
    const known = byKey.get(entry.key);
    const { latest } = known && newestFirst(known, entry) <= 0 ? known : entry;
    byKey.set(entry.key, { key: entry.key, latest, mine: entry.mine || known?.mine === true });
  }
  return [...byKey.values()].toSorted(newestFirst).slice(0, Math.max(0, cap));
}

function newestFirst(a: DmIndexEntry, b: DmIndexEntry): number {
  const byTime = b.latest.createdAt - a.latest.createdAt;
  return byTime || compare(b.latest.id, a.latest.id) || compare(a.key, b.key);
}

const compare = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);
