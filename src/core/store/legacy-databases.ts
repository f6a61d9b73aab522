// Earlier builds used other database names. Start-up moves these databases with the functions below, before anything
// opens the new ones.
import { sleep } from '../clock.ts';
import {
  FORMER_DATABASE_PREFIX,
  FORMER_SINGLE_DATABASES,
  isFormerDatabase,
  KV_DATABASE,
  tenantDatabaseName,
} from '../names/databases.ts';
import { finishOwedDeletions } from './delete-databases.ts';
import { type EventRecord, EVENTS, openEventDatabase, toEventRecord } from './event-layout.ts';
import { committed, keepExisting, openDatabase, requested } from './idb.ts';
import { TENANTS, TERMED } from './indexed-db-kv-store.ts';
import { STORE_TENANTS } from './tenants.ts';

export interface StoreSchema {
  readonly name: string;
  readonly keyPath: string | string[] | null;
  readonly autoIncrement: boolean;
  readonly indexes: readonly {
    readonly name: string;
    readonly keyPath: string | string[];
    readonly unique: boolean;
    readonly multiEntry: boolean;
  }[];
}

const PAGE = 500;
/** A database that another tab blocks must not hold up the start. */
const OPEN_TIMEOUT_MS = 8_000;

/** `undefined` when there is no database with this name. It isn't created. */
export function openExistingDatabase(name: string): Promise<IDBDatabase | undefined> {
  const request = indexedDB.open(name);
  let missing = false;
  request.onupgradeneeded = () => {
    missing = true;
    request.transaction?.abort();
  };
  const opening = requested(request).then(
    (db) => {
      db.onversionchange = () => db.close();
      return db;
    },
    (error: unknown) => {
      if (missing) return undefined;
      throw error;
    },
  );
  return inTime(opening);
}

export function readStoreSchemas(db: IDBDatabase): StoreSchema[] {
  const names = [...db.objectStoreNames];
  if (names.length === 0) return [];
  const transaction = db.transaction(names);
  return names.map((name) => {
    const store = transaction.objectStore(name);
    const indexes = [...store.indexNames].map((indexName) => {
      const { keyPath, unique, multiEntry } = store.index(indexName);
      return { name: indexName, keyPath, unique, multiEntry };
    });
    return { name, keyPath: store.keyPath as StoreSchema['keyPath'], autoIncrement: store.autoIncrement, indexes };
  });
}

/** Opens the database to copy into, with every store and index of the schemas. Events get this build's layout. */
export async function openCopyTarget(
  name: string,
  version: number,
  schemas: readonly StoreSchema[],
): Promise<IDBDatabase> {
  // Deletes what a logout has left, before anything is copied that would be deleted with it.
  finishOwedDeletions();
  if (isTenantDatabase(name)) return inTime(openEventDatabase(name));
  const extend = (db: IDBDatabase, transaction: IDBTransaction) => addMissing(db, transaction, schemas);
  const existing = await openExistingDatabase(name);
  if (!existing) return inTime(openDatabase(name, version, extend));
  const present = new Map(readStoreSchemas(existing).map((schema) => [schema.name, schema]));
  const complete = schemas.every(
    ({ name: store, indexes }) =>
      present.has(store) &&
      indexes.every((index) => present.get(store)?.indexes.some((other) => other.name === index.name)),
  );
  if (complete) return existing;
  existing.close();
  return inTime(openDatabase(name, existing.version + 1, extend));
}

/** Copies a store's records. Records that the target already has are newer and stay. */
export async function copyStorePages(source: IDBDatabase, target: IDBDatabase, storeName: string): Promise<void> {
  if (!target.objectStoreNames.contains(storeName)) return;
  const convert = converterFor(target.name, storeName);
  let range: IDBKeyRange | undefined;
  for (;;) {
    const from = source.transaction(storeName).objectStore(storeName);
    const [keys, values] = await Promise.all([
      requested(from.getAllKeys(range, PAGE)),
      requested<unknown[]>(from.getAll(range, PAGE)),
    ]);
    const last = keys.at(-1);
    if (last === undefined) return;
    const transaction = target.transaction(storeName, 'readwrite');
    const done = committed(transaction);
    const to = transaction.objectStore(storeName);
    keys.forEach((key, index) => {
      const value = convert(values[index]);
      if (value === undefined) return;
      const request = to.keyPath === null ? to.add(value, key) : to.add(value);
      request.onerror = keepExisting;
    });
    await done;
    if (keys.length < PAGE) return;
    range = IDBKeyRange.lowerBound(last, true);
  }
}

/** The names of the former databases. If the browser can't list its databases, some of them may not exist. */
export async function listLegacyDatabases(): Promise<string[]> {
  try {
    const names = (await indexedDB.databases()).flatMap(({ name }) => name ?? []);
    return names.filter(isFormerDatabase);
  } catch {
    const tenants = [...Object.values(STORE_TENANTS), ...(await legacyTenants())];
    const names = tenants.map((tenant) => `${FORMER_DATABASE_PREFIX}t:${tenant}`);
    return [...new Set([`${FORMER_DATABASE_PREFIX}kv`, ...names, ...FORMER_SINGLE_DATABASES])];
  }
}

async function legacyTenants(): Promise<string[]> {
  const db = await openExistingDatabase(`${FORMER_DATABASE_PREFIX}kv`).catch(() => undefined);
  try {
    if (!db?.objectStoreNames.contains(TENANTS)) return [];
    return (await requested(db.transaction(TENANTS).objectStore(TENANTS).getAllKeys())) as string[];
  } finally {
    db?.close();
  }
}

const isTenantDatabase = (name: string) => name.startsWith(tenantDatabaseName(''));

function converterFor(database: string, storeName: string): (value: unknown) => unknown {
  if (isTenantDatabase(database) && storeName === EVENTS) return (value) => toEventRecord(value as EventRecord);
  // Copied events have no search terms yet, so only the markers of permanently deleted events still apply.
  if (database === KV_DATABASE && storeName === TERMED) return (value) => (value === true ? value : undefined);
  return (value) => value;
}

function addMissing(db: IDBDatabase, transaction: IDBTransaction, schemas: readonly StoreSchema[]): void {
  for (const { name, keyPath, autoIncrement, indexes } of schemas) {
    const store = db.objectStoreNames.contains(name)
      ? transaction.objectStore(name)
      : db.createObjectStore(name, { keyPath, autoIncrement });
    for (const { name: index, keyPath: path, unique, multiEntry } of indexes) {
      if (!store.indexNames.contains(index)) store.createIndex(index, path, { unique, multiEntry });
    }
  }
}

/** Rejects when the database doesn't open in time. If it opens later, it is closed again. */
async function inTime<Opened extends IDBDatabase | undefined>(opening: Promise<Opened>): Promise<Opened> {
  const wait = new AbortController();
  const late = sleep(OPEN_TIMEOUT_MS, wait.signal).then((): never => {
    throw new DOMException('blocked', 'TimeoutError');
  });
  try {
    return await Promise.race([opening, late]);
  } catch (error) {
    opening.then((db) => db?.close()).catch(() => {});
    throw error;
  } finally {
    wait.abort();
  }
}
