import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, test } from 'vitest';
import { committed, openDatabase, requested } from './idb.ts';
import { IndexedDBSarvikDB } from './indexed-db-sarvik-db.ts';
import {
  copyStorePages,
  listLegacyDatabases,
  openCopyTarget,
  openExistingDatabase,
  readStoreSchemas,
} from './legacy-databases.ts';

beforeEach(() => {
  globalThis.indexedDB = new IDBFactory();
});

async function createDatabase(name: string, store: string, entries: [IDBValidKey, unknown][], index?: string) {
  const db = await openDatabase(name, 3, (created) => {
    const added = created.createObjectStore(store);
    if (index) added.createIndex(index, 'pubkey');
  });
  const transaction = db.transaction(store, 'readwrite');
  for (const [key, value] of entries) transaction.objectStore(store).put(value, key);
  await committed(transaction);
  return db;
}

async function copy(source: IDBDatabase, name: string) {
  const target = await openCopyTarget(name, source.version, readStoreSchemas(source));
  for (const store of source.objectStoreNames) await copyStorePages(source, target, store);
  return target;
}

test('copyStorePages copies all entries, and keeps those that the new database already has', async () => {
  const entries = Array.from({ length: 1200 }, (_, n): [number, string] => [n, 'old']);
  const source = await createDatabase('sarvik-push-state', 'state', entries);
  (await createDatabase('new', 'state', [[700, 'newer']])).close();
  const target = await copy(source, 'new');
  const values = await requested<string[]>(target.transaction('state').objectStore('state').getAll());
  expect([values.length, values[700], values[1199], target.version]).toEqual([1200, 'newer', 'old', 3]);
});

test('openCopyTarget adds a missing index in a new database version', async () => {
  const source = await createDatabase('old', 'a', [], 'by-author');
  (await createDatabase('new', 'a', [])).close();
  const target = await copy(source, 'new');
  expect(target.version).toBe(4);
  expect(readStoreSchemas(target)).toEqual(readStoreSchemas(source));
});

test('copied events are found by tag and term, and forgotten ones cannot be stored again', async () => {
  const event = { id: 'a', pubkey: 'ana', created_at: 1, kind: 9, tags: [['e', 'x']], content: 'hello' };
  await copy(await createDatabase('sarvik:t:dm17:ana', 'events', [['a', { ...event, sig: '' }]]), 'ostrel:t:dm17:ana');
  const notes: [string, unknown][] = [
    ['dm17:ana', 3],
    ['\0removed:b', true],
  ];
  await copy(await createDatabase('sarvik:kv', 'termed', notes), 'ostrel:kv');

  const store = new IndexedDBSarvikDB().tenant('dm17:ana', { terms: () => ['conv:x'], termsGeneration: 3 });
  await store.event({ ...event, id: 'b' });
  expect(await store.query([{ '#e': ['x'] }])).toEqual([event]);
  expect(await store.query([{ search: 'conv:x' }])).toEqual([event]);
});

test('openExistingDatabase does not create a missing database', async () => {
  expect(await openExistingDatabase('none')).toBeUndefined();
  expect(await indexedDB.databases()).toEqual([]);
});

test('listLegacyDatabases also works without indexedDB.databases', async () => {
  (await createDatabase('sarvik:kv', 'tenants', [['t2:c', true]])).close();
  (await createDatabase('other', 'x', [])).close();
  expect(await listLegacyDatabases()).toEqual(['sarvik:kv']);
  Object.assign(indexedDB, { databases: undefined });
  expect(await listLegacyDatabases()).toEqual(expect.arrayContaining(['sarvik:kv', 'sarvik:t:t2:c', 'sarvik:t:svc']));
});
