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

/** Writes wait until a read has ended, so a long one has several transactions with this many values. */
const PART = 250;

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
  const entries: TermEntry[] = [];
  // ";" is the character after ":", so the range contains exactly the terms of the namespace.
  const first = `${namespace}:`;
  let end = `${namespace};`;
  while (end > first) {
    const range = IDBKeyRange.bound([TERM_TAG, first], [TERM_TAG, end], false, true);
    end = (await readEntries(storeOf(db).index(BY_TAG), range, filter, entries)) ?? first;
  }
  const newest = entries.sort((a, b) => b.createdAt - a.createdAt).slice(0, limit);
  const rows: EventRecord[] = [];
  for (let at = 0; at < newest.length; at += PART) {
    const store = storeOf(db);
    const part = newest.slice(at, at + PART).map((entry) => readRow(store, entry, filter));
    rows.push(...(await Promise.all(part)).filter((row) => row !== undefined));
  }
  return rows.sort(newestFirst);
}

const storeOf = (db: IDBDatabase): IDBObjectStore => db.transaction(EVENTS).objectStore(EVENTS);

/** If the event was deleted after its entry had been read, returns the newest one that is left with the same term. */
async function readRow(
  store: IDBObjectStore,
  { id, term }: TermEntry,
  filter: CompiledFilter,
): Promise<EventRecord | undefined> {
  const row = await requested<EventRecord | undefined>(store.get(id));
  if (row) return row;
  const left: TermEntry[] = [];
  // Arrays sort after all numbers, so the range contains every date.
  const range = IDBKeyRange.bound([TERM_TAG, term], [TERM_TAG, term, []]);
  await readEntries(store.index(BY_TAG), range, filter, left);
  return left[0] && requested<EventRecord>(store.get(left[0].id));
}

interface TermEntry {
  readonly term: string;
  readonly id: string;
  readonly createdAt: number;
}

/** Adds the last entries of a range, one per term. Resolves to the first of these terms, if there may be more before it. */
function readEntries(
  index: IDBIndex,
  range: IDBKeyRange,
  { since, until }: CompiledFilter,
  entries: TermEntry[],
): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    let left = PART;
    // With this direction, the entry with the lowest id is returned if several are equal.
    const request = index.openKeyCursor(range, 'prevunique');
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      const cursor = request.result;
      if (!cursor) return resolve(undefined);
      const [, term, createdAt] = cursor.key as [string, string, number];
      if (createdAt > until) return cursor.continue([TERM_TAG, term, until]);
      if (createdAt >= since) entries.push({ term, id: cursor.primaryKey as string, createdAt });
      if (--left === 0) return resolve(term);
      cursor.continue([TERM_TAG, term]);
    };
  });
}
