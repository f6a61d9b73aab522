import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { requested } from './idb.ts';
import { openPushStateDb, pushStateKeysByAge, pushStatePut, recordOwnEventId } from './push-state.ts';

beforeEach(() => {
  globalThis.indexedDB = new IDBFactory();
});
afterEach(() => vi.unstubAllGlobals());

/** The old copy in Cache Storage: one cache, its requests by path. */
function stubFormerCache(entries: Record<string, string>) {
  const responses = new Map(
    Object.entries(entries).map(([key, text]) => [`https://x/.sarvik-push-state/${key}`, text]),
  );
  const cache = {
    keys: async () => ['https://x/other', ...responses.keys()].map((url) => ({ url })),
    match: async ({ url }: { url: string }) => new Response(responses.get(url)),
  };
  const caches = {
    has: vi.fn<() => Promise<boolean>>(async () => true),
    open: async () => cache,
    delete: vi.fn<() => Promise<boolean>>(async () => true),
  };
  vi.stubGlobal('caches', caches);
  return caches;
}

async function storedValues() {
  const store = (await openPushStateDb()).transaction('state').objectStore('state');
  const [keys, entries] = await Promise.all([
    requested(store.getAllKeys()),
    requested<{ value: unknown }[]>(store.getAll()),
  ]);
  return Object.fromEntries(keys.map((key, index) => [key, entries[index]?.value]));
}

test('the push state keeps the newest 512 event ids of the account', async () => {
  for (let n = 0; n <= 512; n++) await pushStatePut(`own/${n}`, true);
  await recordOwnEventId('a b');
  const keys = await pushStateKeysByAge('own/');
  expect([keys.length, keys[0], keys.at(-1)]).toEqual([512, 'own/2', 'own/a%20b']);
});

test('the entries of the old cache are migrated once', async () => {
  const caches = stubFormerCache({
    'dm-config': 'sealed',
    badge: 'x',
    disabled: '',
    'own/e1': '',
    'seen/1': 'not JSON',
    'seen/2': '{"outcome":"shown"}',
  });
  expect(await storedValues()).toEqual({
    '#migrated': true,
    'dm-config': new TextEncoder().encode('sealed'),
    badge: 0,
    disabled: true,
    'own/e1': true,
    'seen/1': { outcome: 'handled' },
    'seen/2': { outcome: 'shown' },
  });
  expect(caches.delete).toHaveBeenCalledWith('sarvik-push-state-v1');
  (await openPushStateDb()).onversionchange?.(new Event('versionchange') as IDBVersionChangeEvent);
  await openPushStateDb();
  expect(caches.has).toHaveBeenCalledTimes(1);
});

test('the migration keeps newer entries, and is repeated if the old cache could not be read', async () => {
  const caches = stubFormerCache({ badge: '1' });
  caches.has.mockRejectedValueOnce(new Error('busy'));
  await pushStatePut('badge', 7);
  (await openPushStateDb()).onversionchange?.(new Event('versionchange') as IDBVersionChangeEvent);
  expect(await storedValues()).toEqual({ badge: 7, '#migrated': true });
});

test('without IndexedDB, openPushStateDb rejects and recordOwnEventId resolves', async () => {
  Object.assign(globalThis, { indexedDB: undefined });
  await expect(openPushStateDb()).rejects.toThrow('IndexedDB unavailable');
  await recordOwnEventId('a');
});
