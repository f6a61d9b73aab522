// The key-value store in the browser. It also has the device database's own records: existing tenants, tenants whose
// search terms are indexed, and permanently deleted events.
import type { Release } from '../contracts/release.ts';
import type { KvEntry, KvSelector, KvUsage, SharedKvStore } from '../contracts/store.ts';
import { perfTimed } from '../debug/performance-timeline.ts';
import { type Copy, EarlyChanges } from './early-changes.ts';
import type { EntriesOnlyHere } from './entries-only-here.ts';
import { committed, openDatabase, requested, SharedConnection } from './idb.ts';
import { KvChanges } from './kv-changes.ts';
import { inKvRange, type KvRange, resolveKvSelector } from './kv-selector.ts';
import { nextTask } from './next-task.ts';
import { MANY_RECORDS, storeMany } from './store-many.ts';
import { UnstoredItems } from './unstored-items.ts';

const VERSION = 3;
export const KV = 'kv';
export const TENANTS = 'tenants';
/** Holds the generation of search terms by tenant, and the markers of permanently deleted events. */
export const TERMED = 'termed';

const REMOVED = '\0removed:';
const removedMarkerKey = (eventId: string) => REMOVED + eventId;
const removedMarkers = () => IDBKeyRange.bound(REMOVED, `${REMOVED}\uffff`);

/** The key's new value; undefined if the key is deleted. */
type Change = { readonly value: unknown } | undefined;

interface Write {
  readonly key: string;
  readonly change: Change;
}

interface ListOptions {
  readonly limit?: number;
  readonly reverse?: boolean;
}

interface Operation {
  /** Absent for reads. */
  readonly write?: Write;
  readonly run: (store: IDBObjectStore, transaction: Promise<void>) => Promise<void>;
  /** Called when there is no connection: reads find nothing, writes are lost. */
  readonly skip: () => void;
  readonly fail: (error: unknown) => void;
}

/** Called with the empty store before anything else uses it. */
export type OnKvCreated = (kv: IDBObjectStore, isReplacement: boolean) => void;

export class IndexedDBKvStore implements SharedKvStore {
  readonly #connection: SharedConnection;
  readonly #tenants = new Set<string>();
  #pending: Operation[] = [];
  /** The last unfinished write of each key. */
  readonly #latest = new Map<string, Write>();
  readonly #unstored = new UnstoredItems<Write>((_, write) => this.#storeAlone(write));
  readonly #changes = new KvChanges();
  readonly #early = new EarlyChanges();
  #onlyHere: EntriesOnlyHere | EarlyChanges = this.#early;

  constructor(name: string, onCreated?: OnKvCreated) {
    let wasOpen = false;
    const open = () =>
      perfTimed('db.open kv', () =>
        openDatabase(name, VERSION, (db) => {
          for (const store of [KV, TENANTS, TERMED]) {
            if (db.objectStoreNames.contains(store)) continue;
            const created = db.createObjectStore(store);
            if (store === KV) onCreated?.(created, wasOpen);
          }
        }),
      );
    this.#connection = new SharedConnection(async () => {
      const db = await open();
      this.#onlyHere.restore(db);
      db.addEventListener('close', () => this.#onlyHere.reopen());
      wasOpen = true;
      return db;
    });
    // A lost entry is restored by the tab that changed it last.
    this.#changes.watch('', (keys) => keys.forEach((key) => this.#early.copies.delete(key)));
    // Opened ahead of the first use, which will report a failure.
    this.#connection.get().catch(() => {});
  }

  /** From now on, `entries` is notified of changes and of new connections. `early` has this page's changes so far. */
  attach(entries: EntriesOnlyHere): { readonly connection: SharedConnection; readonly early: Map<string, Copy> } {
    this.#onlyHere = entries;
    return { connection: this.#connection, early: this.#early.copies };
  }

  get(key: string): Promise<unknown> {
    const unstored = this.#unstored.get(key);
    if (unstored) return Promise.resolve(unstored.change?.value);
    const stored = () => this.#read((store) => requested<unknown>(store.get(key)), undefined);
    return perfTimed('kv.get', async () => {
      const value = await stored();
      const late = this.#unstored.get(key);
      return late ? late.change?.value : value;
    });
  }

  set(key: string, value: unknown): Promise<void> {
    return perfTimed('kv.set', () => this.#write({ key, change: { value: value ?? null } }));
  }

  delete(key: string): Promise<void> {
    return perfTimed('kv.delete', () => this.#write({ key, change: undefined }));
  }

  async setMany(entries: readonly KvEntry[]): Promise<void> {
    if (entries.length >= MANY_RECORDS && (await storeMany(this.#connection.get(), KV, entries, (entry) => entry))) {
      for (const { key, value } of entries) {
        this.#unstored.drop(key);
        this.#onlyHere.note(key, value);
      }
      this.#changes.announce(entries.map(({ key }) => key));
    } else {
      await Promise.all(entries.map(({ key, value }) => this.set(key, value)));
    }
  }

  async list(selector: KvSelector, options: ListOptions = {}): Promise<KvEntry[]> {
    const range = resolveKvSelector(selector);
    if (range.empty) return [];
    const listed = async () => {
      if (this.#unstored.size === 0) {
        const entries = await this.#read((store) => listRange(store, range, options), []);
        if (this.#unstored.size === 0) return entries;
      }
      const entries = await this.#read((store) => listRange(store, range, {}), []);
      return pickEntries(withChanges(entries, range, this.#unstored.entries()), options);
    };
    return perfTimed('kv.list', listed, ({ length }) => length, 'entries');
  }

  update(key: string, change: (value: unknown) => unknown): Promise<unknown> {
    // Earlier operations must run first.
    void this.#flush();
    return perfTimed('kv.update', () => this.#updateAlone(key, change));
  }

  watch = (prefix: string, listener: (keys: readonly string[]) => void): Release =>
    this.#changes.watch(prefix, listener);

  /** Records that a tenant exists; once per page is enough. */
  async rememberTenant(id: string): Promise<void> {
    if (this.#tenants.has(id)) return;
    this.#tenants.add(id);
    try {
      await this.#note(TENANTS, (store) => store.put(true, id));
    } catch {
      this.#tenants.delete(id);
    }
  }

  async forgetTenant(id: string): Promise<void> {
    this.#tenants.delete(id);
    for (const name of [TENANTS, TERMED]) await this.#note(name, (store) => store.delete(id));
  }

  async knownTenants(): Promise<string[]> {
    try {
      const db = await this.#connection.get();
      return (await requested(db.transaction(TENANTS).objectStore(TENANTS).getAllKeys())) as string[];
    } catch {
      return [];
    }
  }

  /** Whether all stored events of the tenant are indexed by the search terms of this generation. */
  async isTermed(id: string, generation: number): Promise<boolean> {
    try {
      const db = await this.#connection.get();
      return (await requested(db.transaction(TERMED).objectStore(TERMED).get(id))) === generation;
    } catch {
      return false;
    }
  }

  async setTermed(id: string, generation: number): Promise<void> {
    // If this fails, the next start only indexes the terms once more.
    await this.#note(TERMED, (store) => store.put(generation, id)).catch(() => {});
  }

  async addRemoved(ids: readonly string[]): Promise<void> {
    await this.#note(TERMED, (store) => {
      for (const id of ids) store.put(true, removedMarkerKey(id));
    });
  }

  /** The ids of all permanently deleted events. */
  async removedIds(): Promise<string[]> {
    const db = await this.#connection.get();
    const markers = await requested(db.transaction(TERMED).objectStore(TERMED).getAllKeys(removedMarkers()));
    return markers.map((marker) => (marker as string).slice(REMOVED.length));
  }

  async usage(): Promise<KvUsage | undefined> {
    try {
      const db = await this.#connection.get();
      const store = db.transaction(KV).objectStore(KV);
      const [keys, values] = await Promise.all([requested(store.getAllKeys()), requested<unknown[]>(store.getAll())]);
      const { kvUsage } = await import('./database-usage.ts');
      return kvUsage(keys.map((key, index) => ({ key: key as string, value: values[index] })));
    } catch {
      return undefined;
    }
  }

  close(): void {
    this.#unstored.end();
    this.#changes.close();
    this.#connection.close();
  }

  #read<T>(read: (store: IDBObjectStore) => Promise<T>, none: T): Promise<T> {
    return new Promise((resolve) => {
      // If another write in the transaction fails, the whole transaction is aborted. That says nothing about what is
      // stored, so read again.
      const readAlone = async () => {
        const db = await this.#connection.get();
        resolve(await read(db.transaction(KV).objectStore(KV)));
      };
      const again = () => void readAlone().catch(() => resolve(none));
      this.#add({
        run: async (store, transaction) => {
          try {
            resolve(await read(store));
          } catch {
            await transaction.catch(() => {});
            again();
          }
        },
        skip: () => resolve(none),
        fail: again,
      });
    });
  }

  #write(write: Write): Promise<void> {
    this.#unstored.drop(write.key);
    this.#latest.set(write.key, write);
    this.#onlyHere.note(write.key, write.change?.value);
    return new Promise((resolve, reject) => {
      this.#add({
        write,
        run: async (store, transaction) => {
          try {
            apply(store, write);
          } catch (error) {
            // No database can store this value, so there is no point in trying again.
            this.#settle([write]);
            this.#onlyHere.note(write.key, undefined);
            throw error;
          }
          await transaction;
          resolve();
        },
        skip: resolve,
        fail: reject,
      });
    });
  }

  /** In a transaction of its own, because another write may have been the one that didn't fit. */
  async #storeAlone(write: Write): Promise<void> {
    const db = await this.#connection.get();
    const transaction = db.transaction(KV, 'readwrite');
    const done = committed(transaction);
    apply(transaction.objectStore(KV), write);
    await done;
    this.#changes.announce([write.key]);
  }

  async #updateAlone(key: string, change: (value: unknown) => unknown): Promise<unknown> {
    const db = await this.#connection.get();
    const transaction = db.transaction(KV, 'readwrite');
    const store = transaction.objectStore(KV);
    const done = committed(transaction);
    const stored = await requested<unknown>(store.get(key));
    const unstored = this.#unstored.get(key);
    const before = unstored ? unstored.change?.value : stored;
    const value = change(before);
    if (value === before) return value;
    apply(store, { key, change: value === undefined ? undefined : { value } });
    transaction.commit?.();
    await done;
    if (this.#unstored.get(key) === unstored) this.#unstored.drop(key);
    this.#onlyHere.note(key, value);
    this.#changes.announce([key]);
    return value;
  }

  #add(operation: Operation): void {
    this.#pending.push(operation);
    if (this.#pending.length === 1) nextTask(() => void this.#flush());
  }

  /** Operations requested within one task share a transaction and keep their order. */
  async #flush(): Promise<void> {
    const operations = this.#pending;
    if (operations.length === 0) return;
    this.#pending = [];
    const writes = operations.flatMap(({ write }) => write ?? []);
    let db: IDBDatabase;
    try {
      db = await this.#connection.get();
    } catch {
      for (const { change, key } of this.#settle(writes)) this.#onlyHere.note(key, change?.value, true);
      for (const operation of operations) operation.skip();
      return;
    }
    try {
      const transaction = db.transaction(KV, writes.length > 0 ? 'readwrite' : 'readonly');
      const store = transaction.objectStore(KV);
      const done = this.#kept(committed(transaction), writes);
      // A value that can't be stored only fails its own operation.
      for (const operation of operations) operation.run(store, done).catch(operation.fail);
      // Otherwise closing the page now would lose the writes.
      transaction.commit?.();
    } catch (error) {
      for (const operation of operations) operation.fail(error);
    }
  }

  /** Settles with the transaction. By then, writes that it couldn't store can be read from memory. */
  #kept(transaction: Promise<void>, writes: readonly Write[]): Promise<void> {
    const kept = transaction.then(
      () => {
        this.#settle(writes);
        this.#changes.announce(writes.map(({ key }) => key));
      },
      (error: unknown) => {
        const unstored = this.#settle(writes).map((write) => [write.key, write] as const);
        this.#unstored.hold(unstored, error);
        throw error;
      },
    );
    kept.catch(() => {}); // Each write informs its caller.
    return kept;
  }

  /** Returns the writes that no newer one has replaced. */
  #settle(writes: readonly Write[]): Write[] {
    const latest = writes.filter((write) => this.#latest.get(write.key) === write);
    for (const { key } of latest) this.#latest.delete(key);
    return latest;
  }

  /** Writes to the database's own records. Without a usable database there is nothing to record. */
  async #note(name: string, write: (store: IDBObjectStore) => void): Promise<void> {
    const db = await this.#connection.get().catch(() => undefined);
    if (!db) return;
    const transaction = db.transaction(name, 'readwrite');
    const done = committed(transaction);
    write(transaction.objectStore(name));
    await done;
  }
}

function apply(store: IDBObjectStore, { key, change }: Write): void {
  if (change) store.put(change.value, key);
  else store.delete(key);
}

async function listRange(store: IDBObjectStore, range: KvRange, options: ListOptions): Promise<KvEntry[]> {
  const { limit = Infinity, reverse = false } = options;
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
  return pickEntries(entries, options);
}

function pickEntries(entries: readonly KvEntry[], { limit = Infinity, reverse = false }: ListOptions): KvEntry[] {
  const ordered = reverse ? entries.toReversed() : entries;
  return limit === Infinity ? [...ordered] : ordered.slice(0, limit);
}

/** The entries as they will be once the changes are stored. */
function withChanges(
  entries: readonly KvEntry[],
  range: KvRange,
  changes: readonly (readonly [key: string, write: Write])[],
): KvEntry[] {
  const changed = new Map(entries.map((entry) => [entry.key, entry]));
  for (const [key, { change }] of changes) {
    if (!change) changed.delete(key);
    else if (inKvRange(key, range)) changed.set(key, { key, value: change.value });
  }
  return [...changed.values()].toSorted((a, b) => (a.key < b.key ? -1 : 1));
}

function keyRange(lower: string | undefined, upper: string | undefined): IDBKeyRange | undefined {
  if (lower !== undefined && upper !== undefined) return IDBKeyRange.bound(lower, upper, false, true);
  if (lower !== undefined) return IDBKeyRange.lowerBound(lower);
  return upper === undefined ? undefined : IDBKeyRange.upperBound(upper, true);
}
