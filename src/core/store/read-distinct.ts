// Finds one event per value of a namespace, such as the last message of every conversation.
import type { CompiledFilter } from './compiled-filter.ts';
import { BY_TAG, type EventRecord, EVENTS, newestFirst, TERM_TAG, termsOf } from './event-layout.ts';
import { requested } from './idb.ts';

/** Expects rows sorted newest first. Leaves out rows without a value in the namespace. */
export function newestOfEachValue(rows: readonly EventRecord[], namespace: string, limit: number): EventRecord[] {
  const seen = new Set<string>();
  const newest = rows.filter((row) => {
    const value = termsOf(row).find((term) => term.startsWith(`${namespace}:`));
    if (value === undefined || seen.has(value)) return false;
    seen.add(value);
    return true;
  });
  return newest.slice(0, limit);
}

/**
 * Reads one index entry per value instead of every row. `undefined` when the filter has conditions other than a time
 * range.
 */
export async function readNewestOfEachValue(
  db: IDBDatabase,
  filter: CompiledFilter,
  namespace: string,
): Promise<EventRecord[] | undefined> {
  const { ids, authors, kinds, tags, search, neverMatch, limit } = filter;
  if (neverMatch) return [];
  const asksMore = ids ?? authors ?? kinds ?? tags[0] ?? search.terms[0] ?? search.required[0] ?? search.negated[0];
  if (asksMore !== undefined) return undefined;
  const store = db.transaction(EVENTS).objectStore(EVENTS);
  const entries = await newestEntries(store.index(BY_TAG), namespace, filter);
  const newest = entries.sort((a, b) => b.createdAt - a.createdAt).slice(0, limit);
  const rows = await Promise.all(newest.map(({ id }) => requested<EventRecord>(store.get(id))));
  return rows.sort(newestFirst);
}

interface TermEntry {
  readonly id: string;
  readonly createdAt: number;
}

function newestEntries(index: IDBIndex, namespace: string, { since, until }: CompiledFilter): Promise<TermEntry[]> {
  return new Promise((resolve, reject) => {
    const entries: TermEntry[] = [];
    // ";" is the character after ":", so the range contains exactly the terms of the namespace.
    const range = IDBKeyRange.bound([TERM_TAG, `${namespace}:`], [TERM_TAG, `${namespace};`], false, true);
    // With this direction, the entry with the lowest id is returned if several are equal.
    const request = index.openKeyCursor(range, 'prevunique');
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      const cursor = request.result;
      if (!cursor) return resolve(entries);
      const [, term, createdAt] = cursor.key as [string, string, number];
      if (createdAt > until) return cursor.continue([TERM_TAG, term, until]);
      if (createdAt >= since) entries.push({ id: cursor.primaryKey as string, createdAt });
      cursor.continue([TERM_TAG, term]);
    };
  });
}
