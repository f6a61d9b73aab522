// Runs in a browser. Compares the app's event store with a minimal one that has the same database layout.
import type { Rumor } from '#src/core/contracts/events.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';

const STORED = 100_000;
const FIRST_SECOND = 1_700_000_000;
/**
 * Two of five events have kind 9. Kinds 7 and 0 have one of five each, which is where the 400 rows
 * in `kindsSince` come from.
 */
const KINDS = [9, 7, 9, 1111, 0];

/** Distributes numbers like a hash, without collisions. */
function mix(n: number): number {
  // Each step can be undone: XOR with a right-shifted copy, and multiplication by an odd number
  // modulo 2^32. Different 32-bit inputs therefore give different results. The final `>>> 0` makes
  // the number unsigned, or `toString(16)` could return a minus sign.
  const half = Math.imul(n ^ (n >>> 16), 0x85ebca6b);
  const whole = Math.imul(half ^ (half >>> 13), 0xc2b2ae35);
  return (whole ^ (whole >>> 16)) >>> 0;
}
/**
 * Joins eight blocks of eight digits. Number n uses the inputs 8n to 8n + 7, so two numbers share
 * no input. Callers keep their ranges apart: authors start at 0, channels at 1000 and event ids at
 * 10,000.
 */
const hex64 = (n: number) =>
  Array.from({ length: 8 }, (_, part) =>
    mix(n * 8 + part)
      .toString(16)
      .padStart(8, '0'),
  ).join('');
const authors = Array.from({ length: 200 }, (_, n) => hex64(n));
const channels = Array.from({ length: 20 }, (_, n) => hex64(1000 + n));
const pick = <T>(list: readonly T[], n: number) => list[n % list.length] as T;

/**
 * The event depends on `n` alone, so both stores get equal data. Four events in a row share a
 * channel, and the `e` tag of event 5,000 holds the id of event 0. As 200 authors are a multiple
 * of five kinds, each author writes a single kind: author 5 has only events of kind 9.
 */
function createEvent(n: number): Rumor {
  const tags = [
    ['channel', pick(channels, n >> 2)],
    ['ms', String(n % 1000)],
    ['e', hex64(n + 5000)],
    ['p', pick(authors, n * 7)],
  ];
  const content = `message ${n}: ${'some words of a chat '.repeat(n % 10)}`;
  const [id, pubkey, kind] = [hex64(n + 10_000), pick(authors, n), pick(KINDS, n)];
  return { id, pubkey, created_at: FIRST_SECOND + n, kind, tags, content };
}

/**
 * What both sides must offer, so that the tasks below run unchanged on either of them.
 */
interface Store {
  write(events: readonly Rumor[]): Promise<unknown>;
  set(values: ReadonlyMap<string, unknown>): Promise<unknown>;
  newestByAuthor(author: string): Promise<unknown[]>;
  newestByTag(channel: string): Promise<unknown[]>;
  kindsSince(kinds: readonly number[], since: number): Promise<unknown[]>;
}

const tenant = getLocalDb().tenant('bench');
const ours: Store = {
  write: (events) => Promise.all(events.map((event) => tenant.event(event))),
  set: (values) => Promise.all(Array.from(values, ([key, value]) => getLocalDb().kv.set(key, value))),
  newestByAuthor: (author) => tenant.query([{ authors: [author], kinds: [9], limit: 50 }]),
  newestByTag: (channel) => tenant.query([{ '#channel': [channel], limit: 50 }]),
  kindsSince: (kinds, since) => tenant.query([{ kinds, since }]),
};

function requested<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

async function openPlainStore(): Promise<Store> {
  const opening = indexedDB.open('plain');
  // Runs when the database is created, which is the only time at which stores and indexes can be
  // added.
  opening.onupgradeneeded = () => {
    const store = opening.result.createObjectStore('events', { keyPath: 'id' });
    opening.result.createObjectStore('values');
    // With `multiEntry`, each element of `keys` gets its own index entry. An event with four tags
    // is found under four keys, each being a name, a value and a time.
    store.createIndex('tag', 'keys', { multiEntry: true });
    store.createIndex('author', ['pubkey', 'kind', 'created_at']);
    store.createIndex('kind', ['kind', 'created_at']);
    store.createIndex('time', 'created_at');
  };
  const db = await requested(opening);
  const index = (name: string) => db.transaction('events').objectStore('events').index(name);
  // `start` fixes the leading parts of the index key, and the range covers all times after them.
  // `prev` walks it backwards, so the 50 newest rows come first. The cast is there because the
  // declared parameter is a key or a range, not an options object.
  const newest = (name: string, ...start: unknown[]) => {
    const query = IDBKeyRange.bound([...start, 0], [...start, Infinity]);
    const options = { query, count: 50, direction: 'prev' } as unknown as IDBKeyRange;
    return requested<unknown[]>(index(name).getAll(options));
  };
  // `write` must make its requests synchronously, because a transaction without pending requests
  // commits by itself. The promise waits for the whole transaction, not for single requests.
  const put = (name: string, write: (store: IDBObjectStore) => void) => {
    const transaction = db.transaction(name, 'readwrite', { durability: 'relaxed' });
    write(transaction.objectStore(name));
    return new Promise((resolve, reject) => {
      transaction.oncomplete = resolve;
      transaction.onabort = () => reject(transaction.error);
    });
  };
  return {
    write: (events) =>
      put('events', (store) => {
        for (const event of events) {
          store.put({ ...event, keys: event.tags.map(([name, value]) => [name, value, event.created_at]) });
        }
      }),
    set: (values) =>
      put('values', (store) => {
        for (const [key, value] of values) store.put(value, key);
      }),
    newestByAuthor: (author) => newest('author', author, 9),
    newestByTag: (channel) => newest('tag', 'channel', channel),
    async kindsSince(kinds, since) {
      const byKind = index('kind');
      // The index starts with the kind, so each kind needs its own range. The rows come back
      // grouped by kind, not merged by time.
      const ranges = kinds.map((kind) => IDBKeyRange.bound([kind, since], [kind, Infinity]));
      return (await Promise.all(ranges.map((range) => requested<unknown[]>(byKind.getAll(range))))).flat();
    },
  };
}

/** Both sides write the same events in the same order. */
const sides = { ours: { store: ours, written: 0 }, theirs: { store: await openPlainStore(), written: 0 } };
type Side = (typeof sides)['ours'];

async function write(side: Side, count: number): Promise<void> {
  // Numbering continues where this side stopped. `written` advances before the store is awaited,
  // so numbers are never used twice.
  const events = Array.from({ length: count }, (_, n) => createEvent(side.written + n));
  side.written += count;
  await side.store.write(events);
}

/**
 * Checks the number of rows, so that a query that finds too little can't pass as a fast one.
 */
async function read(rows: Promise<unknown[]>, count: number): Promise<void> {
  const { length } = await rows;
  if (length !== count) throw new Error(`${length} rows instead of ${count}`);
}

/** Each task is so long that the time for starting it from outside is negligible. */
const tasks = {
  // Takes 50 batches on an empty side and does nothing once 100,000 events are written.
  async fill(side: Side) {
    while (side.written < STORED) await write(side, 2000);
  },
  async writeTens(side: Side) {
    for (let n = 0; n < 50; n++) await write(side, 10);
  },
  async writeHundreds(side: Side) {
    for (let n = 0; n < 5; n++) await write(side, 100);
  },
  // Overwrites the same ten keys 50 times, so the store doesn't grow.
  async setTens({ store }: Side) {
    for (let n = 0; n < 50; n++) {
      await store.set(new Map(Array.from({ length: 10 }, (_, at) => [`bench:${at}`, { n, text: `value ${n}` }])));
    }
  },
  writeThousand: (side: Side) => write(side, 1000),
  // Steps of five pick authors 0, 5, 10 and so on up to 195, who write kind 9. After filling, each
  // has 500 events, more than the 50 requested.
  async newestByAuthor({ store }: Side) {
    for (let n = 0; n < 40; n++) await read(store.newestByAuthor(pick(authors, n * 5)), 50);
  },
  async newestByTag({ store }: Side) {
    for (let n = 0; n < 40; n++) await read(store.newestByTag(pick(channels, n)), 50);
  },
  // Times rise by one second per event, so this covers the last 1,000 events: 200 of kind 7 and
  // 200 of kind 0.
  async kindsSince({ store, written }: Side) {
    for (let n = 0; n < 5; n++) await read(store.kindsSince([7, 0], FIRST_SECOND + written - 1000), 400);
  },
};

export type StoreTask = keyof typeof tasks;
export type StoreSide = keyof typeof sides;

// Returns the task's promise, so a caller outside the page can wait for the end of the work.
Object.assign(globalThis, { runStoreTask: (task: StoreTask, side: StoreSide) => tasks[task](sides[side]) });
