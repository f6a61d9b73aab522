// Reads the newest events that match a filter, with as few and as small reads as the indexes allow.
import type { CompiledFilter } from './compiled-filter.ts';
import { type EventRecord, EVENTS, newestFirst } from './event-layout.ts';
import { requested } from './idb.ts';
import { exactSource, type Source, sourcesOf, timeRange } from './read-plan.ts';

type Test = (row: EventRecord) => boolean;

/** The unread part of an index range: everything up to and including the second `until`. */
interface Stream {
  readonly index: IDBIndex;
  readonly prefix: readonly (string | number)[];
  until: number;
  done: boolean;
}

/** With this few rows, reading all of them is faster than looking for a better index. */
const FEW_ROWS = 256;
/** One more read costs as much as this many rows. */
const MIN_PAGE = 32;

/** `accept` tests what the filter's own fields can't express. */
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

/** Counts without reading rows; undefined when rows have to be read. */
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
  const [first, ...others] = sourcesOf(filter);
  const rows = others.length > 0 ? await countUpTo(store, first, filter, Infinity) : 0;
  const source = rows > FEW_ROWS ? await findShorter(store, others, filter, rows) : undefined;
  const streams = await startStreams(store, source ?? first, filter);
  const lists = await Promise.all(
    streams.map(({ index, prefix }) =>
      requested<EventRecord[]>(index.getAll(timeRange(prefix, filter.since, filter.until))),
    ),
  );
  return newest(unique(lists.map((list) => list.filter(fits))));
}

/** Reads back in time, page by page, until no unread event can be newer than the last wanted one. */
async function readNewest(
  store: IDBObjectStore,
  filter: CompiledFilter,
  fits: Test,
  signal?: AbortSignal,
): Promise<EventRecord[]> {
  const { limit } = filter;
  let [first, ...others] = sourcesOf(filter);
  let streams = await startStreams(store, first, filter);
  // A few extra rows show whether the last second is complete. If the index alone doesn't determine the matches, up to
  // half of the rows may not match.
  const wanted = others.length > 0 ? limit * 2 : limit;
  let size = Math.ceil(Math.min(wanted, (wanted * 2) / streams.length)) + 2;
  let since = filter.since;
  let read = 0;
  let found: EventRecord[] = [];
  while (streams.length > 0) {
    const from = since;
    const pages = await Promise.all(streams.map((stream) => readPage(stream, from, size)));
    signal?.throwIfAborted();
    for (const page of pages) read += page.length;
    found = newest(unique([found, ...pages.map((page) => page.filter(fits))]), limit);
    since = found[limit - 1]?.created_at ?? since;
    streams = streams.filter((stream) => !stream.done && stream.until >= since);
    if (streams.length === 0) break;
    size = Math.min(size * 4, rowsToFind(limit - found.length, found.length / read));
    if (found.length > read / 8 || others.length === 0) continue;
    const shorter = await findShorter(store, others, filter, read);
    if (!shorter) continue;
    streams = await startStreams(store, shorter, filter);
    others = [];
  }
  return found;
}

/** How many rows contain `missing` matches if the share of matches stays the same, plus a margin. */
const rowsToFind = (missing: number, share: number): number =>
  missing > 0 ? Math.max(Math.ceil((missing / share) * 1.25), MIN_PAGE) : Infinity;

/** The newest unread rows of a stream. Within a second, an index can't sort the lower id first. */
async function readPage(stream: Stream, since: number, size: number): Promise<EventRecord[]> {
  const { index, prefix } = stream;
  const rows = await newestRows(index, timeRange(prefix, since, stream.until), size);
  const oldest = rows[size - 1]?.created_at;
  if (oldest === undefined) {
    stream.done = true;
    return rows;
  }
  // The page may end in the middle of this second, so the next one begins with all of it.
  stream.until = oldest;
  if (rows[0]?.created_at !== oldest) return rows;
  stream.until = oldest - 1;
  return requested<EventRecord[]>(index.getAll(timeRange(prefix, oldest, oldest)));
}

/** The newest `count` rows of a range, or all if there are fewer. */
async function newestRows(index: IDBIndex, range: IDBKeyRange, count: number): Promise<EventRecord[]> {
  // Browsers with this function also support `getAll` in reverse order.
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

/** The key `count` entries before the end of a range; undefined when the range has fewer. */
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

/** One prefix for each kind that an author has used, found by jumping from one kind to the next. */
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

/** All entries of one author: an array sorts after every number. */
const authorRange = (author: string | number) => IDBKeyRange.bound([author], [author, []]);

/** A source with fewer than `rows` entries, which is faster to read. */
async function findShorter(
  store: IDBObjectStore,
  sources: readonly Source[],
  filter: CompiledFilter,
  rows: number,
): Promise<Source | undefined> {
  const counts = await Promise.all(sources.map((source) => countUpTo(store, source, filter, rows)));
  const least = Math.min(...counts);
  return least < rows ? sources[counts.indexOf(least)] : undefined;
}

/** Counting an entry costs a fraction of reading its row, and counting stops at `cap`. */
async function countUpTo(store: IDBObjectStore, source: Source, filter: CompiledFilter, cap: number): Promise<number> {
  const index = store.index(source.index);
  const counts = await Promise.all(
    source.prefixes.map(async (prefix) => {
      const range = source.lacksKinds ? authorRange(prefix[0] ?? '') : timeRange(prefix, filter.since, filter.until);
      const isLonger = cap !== Infinity && (await keyFromEnd(index, range, cap)) !== undefined;
      return isLonger ? cap : requested(index.count(range));
    }),
  );
  return counts.reduce((sum, count) => sum + count, 0);
}

function unique(lists: readonly EventRecord[][]): EventRecord[] {
  const [only = [], ...others] = lists.filter((list) => list.length > 0);
  return others.length === 0 ? only : [...new Map(lists.flat().map((row) => [row.id, row])).values()];
}

const newest = (rows: EventRecord[], limit = Infinity) => rows.sort(newestFirst).slice(0, limit);
