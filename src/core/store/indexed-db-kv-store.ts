// The key-value store of the browser build, with the device database's own notes: which tenants exist,
// whose search terms are indexed, and which events were forgotten for good.
import type { KvEntry, KvSelector, KvStore, KvUsage } from '../contracts/store.ts';
import { perfTimed } from '../debug/performance-timeline.ts';
import { committed, openDatabase, requested, SharedConnection } from './idb.ts';
import { inKvRange, type KvRange, resolveKvSelector } from './kv-selector.ts';
import { kvUsage } from './kv-usage.ts';
import { nextTask } from './next-task.ts';

const VERSION = 3;
const KV = 'kv';
export const TENANTS = 'tenants';
/** Holds term generations by tenant, and the markers of forgotten events. */
export const TERMED = 'termed';

const REMOVED = '\0removed:';
export const removedMarkerKey = (eventId: string) => REMOVED + eventId;
const removedMarkers = () => IDBKeyRange.bound(REMOVED, `${REMOVED}\uffff`);
/** So many markers are read at once; with more, each id is asked for. */
const MARKERS_AT_ONCE = 1000;

interface Operation {
  readonly writes: boolean;
  readonly run: (store: IDBObjectStore, transaction: Promise<void>) => Promise<void>;
  /** No connection: reads find nothing, writes are lost. */
  readonly skip: () => void;
  readonly fail: (error: unknown) => void;
}

export class IndexedDBKvStore implements KvStore {
  readonly #connection: SharedConnection;
  readonly #tenants = new Set<string>();
  #pending: Operation[] = [];

  constructor(name: string) {
    this.#connection = new SharedConnection(() =>
      perfTimed('db.open kv', () =>
        openDatabase(name, VERSION, (db) => {
          for (const store of [KV, TENANTS, TERMED]) {
            if (!db.objectStoreNames.contains(store)) db.createObjectStore(store);
          }
        }),
      ),
    );
    // Opened ahead of the first use. Whoever uses it then finds out about a failure.
    this.#connection.get().catch(() => {});
  }

  get(key: string): Promise<unknown> {
    return perfTimed('kv.get', () => this.#read((store) => requested<unknown>(store.get(key)), undefined));
  }

  set(key: string, value: unknown): Promise<void> {
    return perfTimed('kv.set', () => this.#write((store) => store.put(value ?? null, key)));
  }

  delete(key: string): Promise<void> {
    return perfTimed('kv.delete', () => this.#write((store) => store.delete(key)));
  }

  async list(selector: KvSelector, options: { limit?: number; reverse?: boolean } = {}): Promise<KvEntry[]> {
    const range = resolveKvSelector(selector);
    if (range.empty) return [];
    const listed = () => this.#read((store) => listRange(store, range, options), []);
    return perfTimed('kv.list', listed, ({ length }) => length, 'entries');
  }

  /** Notes that a tenant exists. Once a page is enough. */
  async rememberTenant(id: string): Promise<void> {
    if (this.#tenants.has(id)) return;
    this.#tenants.add(id);
    try {
      await this.#note(TENANTS, (store) => store.put(true, id));
    } catch {
      this.#tenants.delete(id);
    }
  }

  async knownTenants(): Promise<string[]> {
    try {
      const db = await this.#connection.get();
      return (await requested(db.transaction(TENANTS).objectStore(TENANTS).getAllKeys())) as string[];
    } catch {
      return [];
    }
  }

  /** Whether every stored event of the tenant is found by the terms of this generation. */
  async isTermed(id: string, generation: number): Promise<boolean> {
    try {
      const db = await this.#connection.get();
      return (await requested(db.transaction(TERMED).objectStore(TERMED).get(id))) === generation;
    } catch {
      return false;
    }
  }

  async setTermed(id: string, generation: number): Promise<void> {
    // Unmarked, the terms are only indexed once more at the next start.
    await this.#note(TERMED, (store) => store.put(generation, id)).catch(() => {});
  }

  async addRemoved(ids: readonly string[]): Promise<void> {
    await this.#note(TERMED, (store) => {
      for (const id of ids) store.put(true, removedMarkerKey(id));
    });
  }

  /** Which of the ids were forgotten. */
  async removedAmong(ids: readonly string[]): Promise<Set<string>> {
    if (ids.length === 0) return new Set();
    try {
      const db = await this.#connection.get();
      const store = db.transaction(TERMED).objectStore(TERMED);
      // Few events are ever forgotten, so all markers are usually one short read.
      const markers = await requested(store.getAllKeys(removedMarkers(), MARKERS_AT_ONCE));
      const found =
        markers.length < MARKERS_AT_ONCE
          ? markers
          : await Promise.all(ids.map((id) => requested(store.getKey(removedMarkerKey(id)))));
      const removed = new Set(found);
      return new Set(ids.filter((id) => removed.has(removedMarkerKey(id))));
    } catch {
      return new Set();
    }
  }

  async usage(): Promise<KvUsage | undefined> {
    try {
      const db = await this.#connection.get();
      const store = db.transaction(KV).objectStore(KV);
      const [keys, values] = await Promise.all([requested(store.getAllKeys()), requested<unknown[]>(store.getAll())]);
      return kvUsage(keys.map((key, index) => ({ key: key as string, value: values[index] })));
    } catch {
      return undefined;
    }
  }

  close(): void {
    this.#connection.close();
  }

  #read<T>(read: (store: IDBObjectStore) => Promise<T>, none: T): Promise<T> {
    return new Promise((resolve) => {
      this.#add({
        writes: false,
        // Answered by its own request: a write beside it that fails takes nothing away from what was read.
        run: async (store) => read(store).then(resolve, () => resolve(none)),
        skip: () => resolve(none),
        fail: () => resolve(none),
      });
    });
  }

  #write(write: (store: IDBObjectStore) => IDBRequest): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#add({
        writes: true,
        run: async (store, transaction) => {
          write(store);
          await transaction;
          resolve();
        },
        skip: resolve,
        fail: reject,
      });
    });
  }

  #add(operation: Operation): void {
    this.#pending.push(operation);
    if (this.#pending.length === 1) nextTask(() => void this.#flush());
  }

  /** Everything that was asked for within one task shares a transaction, in the order it was asked. */
  async #flush(): Promise<void> {
    const operations = this.#pending;
    this.#pending = [];
    let db: IDBDatabase;
    try {
      db = await this.#connection.get();
    } catch {
      for (const operation of operations) operation.skip();
      return;
    }
    try {
      const transaction = db.transaction(KV, operations.some(({ writes }) => writes) ? 'readwrite' : 'readonly');
      const store = transaction.objectStore(KV);
      const done = committed(transaction);
      // A value that can't be stored fails its own operation alone.
      for (const operation of operations) operation.run(store, done).catch(operation.fail);
      // Otherwise a page that is closed now would take its writes along.
      transaction.commit?.();
    } catch (error) {
      for (const operation of operations) operation.fail(error);
    }
  }

  /** Writes to the notes. Without a usable database there is nothing to take notes of. */
  async #note(name: string, write: (store: IDBObjectStore) => void): Promise<void> {
    const db = await this.#connection.get().catch(() => undefined);
    if (!db) return;
    const transaction = db.transaction(name, 'readwrite');
    const done = committed(transaction);
    write(transaction.objectStore(name));
    await done;
  }
}

async function listRange(
  store: IDBObjectStore,
  range: KvRange,
  { limit = Infinity, reverse = false }: { limit?: number; reverse?: boolean },
): Promise<KvEntry[]> {
  const { lower, upper, exact } = range;
  if (limit <= 0) return [];
  const query = keyRange(lower, upper);
  const count = exact && !reverse && limit !== Infinity ? limit : undefined;
  const [keys, values] = await Promise.all([
    requested(store.getAllKeys(query, count)),
    requested<unknown[]>(store.getAll(query, count)),
  ]);
  let entries = keys.map((key, index): KvEntry => ({ key: key as string, value: values[index] }));
  if (!exact) entries = entries.filter(({ key }) => inKvRange(key, range));
  if (reverse) entries.reverse();
  return limit === Infinity ? entries : entries.slice(0, limit);
}

function keyRange(lower: string | undefined, upper: string | undefined): IDBKeyRange | undefined {
  if (lower !== undefined && upper !== undefined) return IDBKeyRange.bound(lower, upper, false, true);
  if (lower !== undefined) return IDBKeyRange.lowerBound(lower);
  return upper === undefined ? undefined : IDBKeyRange.upperBound(upper, true);
}
