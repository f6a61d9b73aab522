// Records shared by the page and the service worker, so that the worker knows what not to notify about.
import { deviceMs } from '../clock.ts';
import { FORMER_PUSH_STATE_CACHE, PUSH_STATE_DATABASE } from '../names/databases.ts';
import { committed, openDatabase, requested } from './idb.ts';

const STATE = 'state';
const OWN_EVENT = 'own/';
const MAX_OWN_EVENTS = 512;
const SEEN = 'seen/';
const MAX_SEEN = 512;

const MIGRATED = '#migrated';
const FORMER_PATH = '/.sarvik-push-state/';

interface PushStateEntry {
  readonly value: unknown;
  readonly at: number;
  /** Distinguishes writes made in the same millisecond. */
  readonly n: number;
}

let writes = 0;
let cached: { readonly factory: IDBFactory; readonly db: Promise<IDBDatabase> } | undefined;

/** The open database, shared as long as the page has the same database factory. */
export function openPushStateDb(): Promise<IDBDatabase> {
  const factory = globalThis.indexedDB as IDBFactory | undefined;
  if (!factory) return Promise.reject(new Error('IndexedDB unavailable'));
  if (cached?.factory === factory) return cached.db;
  const connection = { factory, db: openMigrated(forget) };
  function forget() {
    if (cached === connection) cached = undefined;
  }
  connection.db.catch(forget);
  cached = connection;
  return connection.db;
}

export async function pushStatePut(key: string, value: unknown): Promise<void> {
  await write((store) => store.put(entryOf(value), key));
}

export async function pushStateGet(key: string): Promise<unknown> {
  const db = await openPushStateDb();
  const entry = await requested<PushStateEntry | undefined>(db.transaction(STATE).objectStore(STATE).get(key));
  return entry?.value;
}

export async function pushStateDelete(key: string): Promise<void> {
  await write((store) => store.delete(key));
}

/** Oldest first. */
export async function pushStateKeysByAge(prefix: string): Promise<string[]> {
  const db = await openPushStateDb();
  return keysByAge(db.transaction(STATE).objectStore(STATE), prefix);
}

/** Deletes the oldest keys with a prefix until `keep` are left. */
async function trimPushState(prefix: string, keep: number): Promise<void> {
  await write(async (store) => {
    const keys = await keysByAge(store, prefix);
    for (const key of keys.slice(0, Math.max(0, keys.length - keep))) store.delete(key);
  });
}

/** Whether this account has published the event itself. */
export const isOwnEventId = async (id: string): Promise<boolean> =>
  (await pushStateGet(OWN_EVENT + encodeURIComponent(id))) !== undefined;

/** Keeps the worker from notifying about events that this account has published itself. */
export async function recordOwnEventId(id: string): Promise<void> {
  if (!id) return;
  try {
    await pushStatePut(OWN_EVENT + encodeURIComponent(id), true);
    await trimPushState(OWN_EVENT, MAX_OWN_EVENTS);
  } catch {
    // At worst the user gets one notification about their own event.
  }
}

/** Whether the service worker has handled this event or message, or a page has notified of it. */
export const isNotificationHandled = async (id: string): Promise<boolean> =>
  (await pushStateGet(SEEN + id)) !== undefined;

export async function noteNotificationHandled(id: string): Promise<void> {
  await pushStatePut(SEEN + id, { outcome: 'handled' });
  await trimPushState(SEEN, MAX_SEEN);
}

const entryOf = (value: unknown): PushStateEntry => ({ value, at: deviceMs(), n: ++writes });

async function write(change: (store: IDBObjectStore) => unknown): Promise<void> {
  const db = await openPushStateDb();
  const transaction = db.transaction(STATE, 'readwrite');
  const done = committed(transaction);
  await Promise.all([change(transaction.objectStore(STATE)), done]);
}

async function keysByAge(store: IDBObjectStore, prefix: string): Promise<string[]> {
  const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`);
  const [keys, values] = await Promise.all([
    requested(store.getAllKeys(range)),
    requested<Partial<PushStateEntry>[]>(store.getAll(range)),
  ]);
  const aged = keys.map((key, index) => ({ key: key as string, at: values[index]?.at ?? 0, n: values[index]?.n ?? 0 }));
  return aged.sort((a, b) => a.at - b.at || a.n - b.n).map(({ key }) => key);
}

async function openMigrated(onClosed: () => void): Promise<IDBDatabase> {
  const db = await openDatabase(PUSH_STATE_DATABASE, 1, (created) => {
    if (!created.objectStoreNames.contains(STATE)) created.createObjectStore(STATE);
  });
  db.onversionchange = () => {
    onClosed();
    db.close();
  };
  db.onclose = onClosed;
  await migrateLegacyPushState(db);
  return db;
}

/** Earlier builds kept these records in Cache Storage. Records that are already in the database are newer. */
async function migrateLegacyPushState(db: IDBDatabase): Promise<void> {
  if (await requested(db.transaction(STATE).objectStore(STATE).getKey(MIGRATED))) return;
  let former: Map<string, unknown>;
  try {
    former = await readFormerState();
  } catch {
    return; // Opening it next time tries again.
  }
  const transaction = db.transaction(STATE, 'readwrite');
  const done = committed(transaction);
  const store = transaction.objectStore(STATE);
  // The worker may have migrated them meanwhile.
  const known = new Set(await requested(store.getAllKeys()));
  if (!known.has(MIGRATED)) {
    for (const [key, value] of former) if (!known.has(key)) store.put(entryOf(value), key);
    store.put(entryOf(true), MIGRATED);
  }
  await done;
  if (typeof caches !== 'undefined') await caches.delete(FORMER_PUSH_STATE_CACHE).catch(() => false);
}

async function readFormerState(): Promise<Map<string, unknown>> {
  const state = new Map<string, unknown>();
  if (typeof caches === 'undefined' || !(await caches.has(FORMER_PUSH_STATE_CACHE))) return state;
  const cache = await caches.open(FORMER_PUSH_STATE_CACHE);
  for (const request of await cache.keys()) {
    const { pathname } = new URL(request.url);
    const response = pathname.startsWith(FORMER_PATH) ? await cache.match(request) : undefined;
    if (!response) continue;
    const key = pathname.slice(FORMER_PATH.length);
    const value = await decodeFormerValue(key, response);
    if (value !== undefined) state.set(key, value);
  }
  return state;
}

async function decodeFormerValue(key: string, response: Response): Promise<unknown> {
  if (key === 'dm-config') return new Uint8Array(await response.arrayBuffer());
  if (key === 'disabled' || key.startsWith(OWN_EVENT)) return true;
  const text = await response.text();
  if (key === 'badge') return /^\d+$/.test(text) ? Number(text) : 0;
  const value = parseJson(text);
  if (!key.startsWith('seen/')) return value;
  return typeof value === 'object' && value !== null ? value : { outcome: 'handled' };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
