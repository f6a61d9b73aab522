import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { committed, requested } from '#src/core/store/idb.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.resetModules();
});

test('renameLegacyDatabases moves databases of earlier builds, and keeps newer values', async () => {
  await makeFormerKv({ theirs: 'old', shared: 'old' });
  const opened = indexedDB.open('sarvik-push-state', 2);
  opened.onupgradeneeded = () => opened.result.createObjectStore('notes').put('note', 'key');
  (await requested(opened)).close();
  await getLocalDb().kv.set('shared', 'new');
  getLocalDb().close();

  const { renameLegacyDatabases } = await import('./former-databases.ts');
  await Promise.all([renameLegacyDatabases(), renameLegacyDatabases()]);

  const { getLocalDb: reopen } = await import('#src/core/store/local-db.ts');
  expect([await reopen().kv.get('theirs'), await reopen().kv.get('shared')]).toEqual(['old', 'new']);
  await vi.waitFor(async () => {
    const names = (await indexedDB.databases()).map(({ name }) => name);
    expect(names.filter((name) => name?.startsWith('sarvik'))).toEqual([]);
    expect(names).toContain('ostrel-push-state');
  });
});

test('renameLegacyDatabases does not wait for other tabs if there is nothing to move', async () => {
  vi.stubGlobal('navigator', { locks: { request: () => new Promise(() => {}) } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { renameLegacyDatabases } = await import('./former-databases.ts');
  await expect(renameLegacyDatabases()).resolves.toBeUndefined();
});

test('renameLegacyDatabases resolves if a database cannot be moved, and keeps that database', async () => {
  await makeFormerKv({ key: 'value' });
  const open = indexedDB.open.bind(indexedDB);
  vi.spyOn(indexedDB, 'open').mockImplementation((name, version) => {
    if (name.startsWith('ostrel')) throw new Error('the storage is full');
    return open(name, version);
  });
  const { renameLegacyDatabases } = await import('./former-databases.ts');
  await renameLegacyDatabases();
  expect((await indexedDB.databases()).map(({ name }) => name)).toEqual(['sarvik:kv']);
});

async function makeFormerKv(entries: Readonly<Record<string, string>>): Promise<void> {
  const request = indexedDB.open('sarvik:kv', 3);
  request.onupgradeneeded = () => {
    for (const store of ['kv', 'tenants', 'termed']) request.result.createObjectStore(store);
  };
  const db = await requested(request);
  const transaction = db.transaction('kv', 'readwrite');
  for (const [key, value] of Object.entries(entries)) transaction.objectStore('kv').put(value, key);
  await committed(transaction);
  db.close();
}
