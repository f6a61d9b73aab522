import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installPhoneShell } from '../native/scripted-phone-shell.ts';

const storage = new Map<string, string>();
let localDb: typeof import('./local-db.ts');

beforeEach(async () => {
  globalThis.indexedDB = new IDBFactory();
  storage.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
    removeItem: (key: string) => storage.delete(key),
  });
  await startPage();
});
afterEach(() => void vi.unstubAllGlobals());

/** A page that has just been loaded: new modules, unchanged storage. */
async function startPage() {
  vi.resetModules();
  localDb = await import('./local-db.ts');
}

const names = async () => (await indexedDB.databases()).map(({ name }) => name);

const open = (name: string) =>
  new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open(name);
    request.onsuccess = () => resolve(request.result);
  });

const settled = (promise: Promise<void>) =>
  Promise.race([promise.then(() => true), new Promise<false>((resolve) => setImmediate(() => resolve(false)))]);

const message = { id: 'a', pubkey: 'ana', created_at: 1, kind: 9, tags: [], content: 'hello' };

test('wipeLocalDatabases deletes all databases of the app, and the next one starts empty', async () => {
  await localDb.getLocalDb().tenant('t2:c').event(message);
  await localDb.getLocalDb().kv.set('k', 1);
  (await open('ostrel:unknown')).close();
  (await open('elsewhere')).close();
  await localDb.wipeLocalDatabases();
  expect(await names()).toEqual(['elsewhere']);
  expect(storage.size).toBe(0);
  expect(await localDb.getLocalDb().kv.get('k')).toBeUndefined();
});

test('a database that another page keeps open is deleted at the next start', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await localDb.getLocalDb().tenant('main').event(message);
  await open('ostrel:t:main');
  const { deleteDatabases } = await import('./delete-databases.ts');
  // The second request waits for the first, and no browser reports that it is blocked.
  const wiping = localDb.wipeLocalDatabases().then(() => deleteDatabases(['ostrel:t:main']));
  while (!(await settled(wiping))) vi.advanceTimersByTime(100);
  vi.useRealTimers();
  const noted = [...storage];
  expect(noted.join()).toContain('ostrel:t:main');

  // The browser has dropped the request together with the page, so the database still exists.
  globalThis.indexedDB = new IDBFactory();
  storage.clear();
  await startPage();
  await localDb.getLocalDb().tenant('main').event(message);
  localDb.getLocalDb().close();
  for (const [key, value] of noted) storage.set(key, value);
  await startPage();
  expect(await localDb.getLocalDb().tenant('main').query([{}])).toEqual([]);
  expect(storage.size).toBe(0);
});

test('the phone shell provides its own database, which is wiped in place', async () => {
  const wipe = vi.fn<() => void>();
  const shell = installPhoneShell('android', { SarvikDB: { wipe, tenants: () => ({ tenants: '["main"]' }) } });
  expect(() => localDb.getLocalDb()).toThrow('has not been loaded');
  await localDb.loadShellDatabase();
  const db = localDb.getLocalDb();
  expect(await db.tenantIds()).toEqual(['main']);
  await localDb.wipeLocalDatabases();
  expect(wipe).toHaveBeenCalled();
  expect(localDb.getLocalDb()).toBe(db);
  shell.remove();
});

test('the desktop shell provides its own database', async () => {
  const call = vi.fn<(operation: string, payload: unknown) => Promise<unknown>>(async () => ({ tenants: '["svc"]' }));
  vi.stubGlobal('sarvikDesktop', { sarvikDb: { available: true, call } });
  await localDb.loadShellDatabase();
  expect(await localDb.getLocalDb().tenantIds()).toEqual(['svc']);
  expect(call).toHaveBeenCalledWith('tenants', {});
});
