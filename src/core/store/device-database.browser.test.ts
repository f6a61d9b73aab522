import { expect, onTestFinished, test, vi } from 'vitest';
import { runExitResets } from '../exit-resets.ts';
import { OWED_DELETIONS_KEY } from '../names/storage-keys.ts';
import { IndexedDBSarvikDB } from './indexed-db-sarvik-db.ts';
import { getLocalDb, wipeLocalDatabases } from './local-db.ts';

const ownDatabases = async () =>
  (await indexedDB.databases()).flatMap(({ name }) => (name?.startsWith('ostrel:') ? [name] : []));

test('two tabs share the database, and a wipe in one tab deletes it for both', async () => {
  const otherTab = new IndexedDBSarvikDB();
  const messages = Array.from({ length: 200 }, (_, n) => ({
    id: String(n).padStart(64, '0'),
    pubkey: 'a'.repeat(64),
    created_at: 1000 + (n >> 1),
    kind: 9,
    tags: [['channel', 'general']],
    content: `letter ${n}`,
  }));
  await Promise.all(messages.map((message) => getLocalDb().tenant('t2:c').event(message)));
  await getLocalDb().kv.set('k', { n: 1 });
  const newest = await otherTab.tenant('t2:c').query([{ '#channel': ['general'], limit: 3 }]);
  expect(newest.map(({ content }) => content)).toEqual(['letter 198', 'letter 199', 'letter 196']);
  expect(await otherTab.kv.get('k')).toEqual({ n: 1 });

  const writing = otherTab.tenant('t2:c').event({ ...messages[0]!, id: 'f'.repeat(64) });
  await wipeLocalDatabases();
  await writing.catch(() => {}); // this write may come too late to be stored
  expect(await ownDatabases()).toEqual([]);

  // The other tab doesn't know of the logout yet. Its writes must not recreate the database.
  await otherTab.kv.set('k', 'late');
  await expect(otherTab.tenant('t2:c').event(messages[0]!)).rejects.toThrow('closed');
  expect(await ownDatabases()).toEqual([]);
  expect(localStorage.getItem(OWED_DELETIONS_KEY)).toBeNull();
});

test.each(['a worker', 'the page if there are no workers'])('2,000 records are stored by %s', async (who) => {
  const isWorking = who === 'a worker';
  // Ends the previous test's worker.
  await runExitResets();
  if (!isWorking) vi.stubGlobal('Worker', undefined);
  const adds = vi.spyOn(IDBObjectStore.prototype, 'add');
  onTestFinished(() => {
    vi.unstubAllGlobals();
    adds.mockRestore();
  });
  await wipeLocalDatabases();
  const otherTab = new IndexedDBSarvikDB();
  const changes: string[] = [];
  onTestFinished(otherTab.kv.watch('k', (keys) => changes.push(...keys)));
  const events = Array.from({ length: 1_000 }, (_, n) => ({
    id: String(n).padStart(64, '0'),
    pubkey: 'a'.repeat(64),
    created_at: n,
    kind: 9,
    tags: [],
    content: '',
  }));
  const tenant = getLocalDb().tenant('t2:d');
  await tenant.event({ ...events[0]!, content: 'first' });
  await Promise.all([
    ...events.map((event) => tenant.event(event)),
    getLocalDb().kv.setMany(events.map(({ id }, n) => ({ key: `k${id}`, value: { n } }))),
  ]);
  expect(adds.mock.calls.length > 1).toBe(!isWorking);
  expect(await otherTab.tenant('t2:d').count([{}])).toEqual({ count: 1_000, approximate: false });
  expect(await otherTab.tenant('t2:d').query([{ ids: [events[0]!.id] }])).toMatchObject([{ content: 'first' }]);
  expect(await otherTab.kv.get(`k${events[7]!.id}`)).toEqual({ n: 7 });
  await expect.poll(() => changes.length).toBe(1_000);
  otherTab.close();
});
