// Reads the newest events that match a filter, in as few and as short steps as the indexes allow.
import type { CompiledFilter } from './compiled-filter.ts';
import { type EventRecord, EVENTS, newestFirst } from './event-layout.ts';
import { requested } from './idb.ts';
import { exactSource, type Source, sourcesOf, timeRange } from './read-plan.ts';

type Test = (row: EventRecord) => boolean;

/** The part of one index range that is not read yet: up to and including the second `until`. */
interface Stream {
  readonly index: IDBIndex;
  readonly prefix: readonly (string | number)[];
  until: number;
  done: boolean;
}

/** How far a range is counted at first, and at most, to see which index is the shorter way. */
const FIRST_COUNT = 256;
const LAST_COUNT = 16_384;

/** `accept` tells what the filter's own fields can't. */
export async function readEvents(
  db: IDBDatabase,
  filter: CompiledFilter,
  accept?: Test,
  signal?: AbortSignal,
): Promise<EventRecord[]> {
  if (filter.neverMatch) return [];
  const store = db.transaction(EVENTS).objectStore(EVENTS);
  const fits: Test = accept ? (row) => filter.matches(row) && accept(row) : filter.matches;
  if (filter.ids) {
    const rows = await Promise.all(filter.ids.map((id) => requested<EventRecord | undefined>(store.get(id))));
    return newest(rows.filter((row) => row !== undefined).filter(fits), filter.limit);
  }
  return filter.limit === Infinity ? readAll(store, filter, fits) : readNewest(store, filter, fits, signal);
}

/** Counts without reading a row; nothing when rows must be looked at. */
export async function countEvents(db: IDBDatabase, filter: CompiledFilter): Promise<number | undefined> {
  if (filter.neverMatch) return 0;
  const source = exactSource(filter);
  if (!source) return undefined;
  const index = db.transaction(EVENTS).objectStore(EVENTS).index(source.index);
  const counts = await Promise.all(
    source.prefixes.map((prefix) => requested(index.count(timeRange(prefix, filter.since, filter.until)))),
  );
  return counts.reduce((sum, count) => sum + count, 0);
}

async function readAll(store: IDBObjectStore, filter: CompiledFilter, fits: Test): Promise<EventRecord[]> {
  const streams = await startStreams(store, await shortestSource(store, sourcesOf(filter), filter), filter);
  const lists = await Promise.all(
    streams.map(({ index, prefix }) =>
      requested<EventRecord[]>(index.getAll(timeRange(prefix, filter.since, filter.until))),
    ),
  );
  return newest(unique(lists.flat().filter(fits)));
}

/** Goes back in time page by page, until nothing unread can be newer than the last row that is wanted. */
async function readNewest(
  store: IDBObjectStore,
  filter: CompiledFilter,
  fits: Test,
  signal?: AbortSignal,
): Promise<EventRecord[]> {
  const { limit, since } = filter;
  const sources = sourcesOf(filter);
  let source = sources[0];
  let streams = await startStreams(store, source, filter);
  let size = Math.min(limit, 2 * Math.ceil(limit / streams.length)) + 1;
  let found: EventRecord[] = [];
  for (let page = 0; streams.length > 0; page++) {
    signal?.throwIfAborted();
    if (page === 1 && sources.length > 1) {
      // Much of what this index gives does not match, so another one may be the shorter way.
      const shortest = await shortestSource(store, sources, filter);
      if (shortest !== source) streams = await startStreams(store, shortest, filter);
      source = shortest;
    }
    const pages = await Promise.all(streams.map((stream) => readPage(stream, since, size)));
    found = newest(unique([...found, ...pages.flat().filter(fits)]), limit);
    const last = found[limit - 1]?.created_at ?? -Infinity;
    streams = streams.filter((stream) => !stream.done && stream.until >= last);
    size *= 4;
  }
  return found;
}

/** The newest unread rows of a stream, always whole seconds: an index can't put the lower id first within one. */
async function readPage(stream: Stream, since: number, size: number): Promise<EventRecord[]> {
  const { index, prefix } = stream;
  const rows = await newestRows(index, timeRange(prefix, since, stream.until), size);
  const oldest = rows[size - 1]?.created_at;
  if (oldest === undefined) {
    stream.done = true;
    return rows;
  }
  if (rows[size - 2]?.created_at !== oldest) {
    stream.until = oldest;
    return rows.slice(0, -1);
  }
  const second = await requested<EventRecord[]>(index.getAll(timeRange(prefix, oldest, oldest)));
  stream.until = oldest - 1;
  stream.done = stream.until < since;
  return [...rows.filter((row) => row.created_at > oldest), ...second];
}

/** At most `count` rows of a range from its newest end. */
async function newestRows(index: IDBIndex, range: IDBKeyRange, count: number): Promise<EventRecord[]> {
  // Browsers that know this function also read lists backwards.
  if ('getAllRecords' in index) {
    const options = { query: range, count, direction: 'prev' } as unknown as IDBKeyRange;
    return requested<EventRecord[]>(index.getAll(options));
  }
  const from = await keyFromEnd(index, range, count);
  const rows = await requested<EventRecord[]>(
    index.getAll(from === undefined ? range : IDBKeyRange.bound(from, range.upper)),
  );
  return rows.reverse().slice(0, count);
}

/** The key that stands `count` entries before the end of a range; nothing when it has fewer. */
function keyFromEnd(index: IDBIndex, range: IDBKeyRange, count: number): Promise<IDBValidKey | undefined> {
  return new Promise((resolve, reject) => {
    const request = index.openKeyCursor(range, 'prev');
    let ahead = count - 1;
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      const cursor = request.result;
      if (cursor && ahead > 0) cursor.advance(ahead);
      else resolve(cursor?.key);
      ahead = 0;
    };
  });
}

async function startStreams(store: IDBObjectStore, source: Source, { until }: CompiledFilter): Promise<Stream[]> {
  const index = store.index(source.index);
  const prefixes = source.lacksKinds
    ? (await Promise.all(source.prefixes.map((prefix) => withKinds(index, prefix)))).flat()
    : source.prefixes;
  return prefixes.map((prefix) => ({ index, prefix, until, done: false }));
}

/** One prefix for each kind that an author has written, found by jumping from one kind to the next. */
function withKinds(index: IDBIndex, [author = '']: readonly (string | number)[]): Promise<(string | number)[][]> {
  return new Promise((resolve, reject) => {
    const prefixes: (string | number)[][] = [];
    const request = index.openKeyCursor(authorRange(author));
    request.onerror = () => reject(request.error);
    request.onsuccess = () => {
      const cursor = request.result;
      if (!cursor) return resolve(prefixes);
      const [, kind] = cursor.key as [string, number, number];
      prefixes.push([author, kind]);
      cursor.continue([author, kind, []]);
    };
  });
}

/** Everything of one author: a list sorts behind every number. */
const authorRange = (author: string | number) => IDBKeyRange.bound([author], [author, []]);

async function shortestSource(
  store: IDBObjectStore,
  sources: readonly [Source, ...Source[]],
  filter: CompiledFilter,
): Promise<Source> {
  let [shortest] = sources;
  if (sources.length === 1) return shortest;
  for (let cap = FIRST_COUNT; cap <= LAST_COUNT; cap *= 8) {
    const counts = await Promise.all(sources.map((source) => countUpTo(store, source, filter, cap)));
    const least = Math.min(...counts);
    shortest = sources[counts.indexOf(least)] ?? shortest;
    if (least < cap) break;
  }
  return shortest;
}

async function countUpTo(store: IDBObjectStore, source: Source, filter: CompiledFilter, cap: number): Promise<number> {
  const index = store.index(source.index);
  const keys = await Promise.all(
    source.prefixes.map((prefix) => {
      const range = source.lacksKinds ? authorRange(prefix[0] ?? '') : timeRange(prefix, filter.since, filter.until);
      return requested(index.getAllKeys(range, cap));
    }),
  );
  return keys.reduce((sum, { length }) => sum + length, 0);
}

const unique = (rows: readonly EventRecord[]) => [...new Map(rows.map((row) => [row.id, row])).values()];

const newest = (rows: EventRecord[], limit = Infinity) => rows.sort(newestFirst).slice(0, limit);
