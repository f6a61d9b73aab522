// A full device: the browser aborts the whole transaction of a write that finds no space.
import 'fake-indexeddb/auto';
import { IDBFactory, IDBObjectStore } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Rumor } from '../contracts/events.ts';
import { IndexedDBSarvikDB } from './indexed-db-sarvik-db.ts';
import { onDeviceFull } from './unstored-items.ts';

let isFull: boolean;
let db: IndexedDBSarvikDB;

beforeEach(() => {
  globalThis.indexedDB = new IDBFactory();
  isFull = false;
  for (const method of ['put', 'add'] as const) {
    const write = IDBObjectStore.prototype[method];
    vi.spyOn(IDBObjectStore.prototype, method).mockImplementation(function (this: IDBObjectStore, ...args) {
      const request = write.apply(this, args);
      if (isFull) {
        const transaction = this.transaction as unknown as { _abort: (name: string) => void };
        queueMicrotask(() => transaction._abort('QuotaExceededError'));
      }
      return request;
    });
  }
  db = new IndexedDBSarvikDB();
});
afterEach(() => {
  db.close();
  vi.restoreAllMocks();
});

const message = (id: string, created_at: number): Rumor => ({
  id,
  pubkey: 'ana',
  created_at,
  kind: 9,
  tags: [],
  content: id,
});
/** The database as the next visit finds it. */
const reopened = () => new IndexedDBSarvikDB();

test('a write that fails on a full device does not affect reads of other keys', async () => {
  await db.kv.set('a', 1);
  isFull = true;
  const writing = db.kv.set('b', 2);
  const reading = [db.kv.get('a'), db.kv.list({ prefix: 'a' })];
  await expect(writing).rejects.toThrow();
  expect(await Promise.all(reading)).toEqual([1, [{ key: 'a', value: 1 }]]);
});

test('update builds on a value that could not be stored, and replaces it', async () => {
  await db.kv.set('a', 1);
  isFull = true;
  const [setting, updating] = [db.kv.set('a', 2), db.kv.update('a', (value) => Number(value) * 10)];
  await expect(setting).rejects.toThrow();
  await expect(updating).rejects.toThrow();
  isFull = false;
  expect(await db.kv.update('a', (value) => Number(value) * 10)).toBe(20);
  const next = reopened();
  expect([await db.kv.get('a'), await next.kv.get('a')]).toEqual([20, 20]);
  next.close();
});

test('data that does not fit stays readable, and is stored once there is space', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  const onFull = vi.fn<() => void>();
  const stop = onDeviceFull(onFull);
  const chat = db.tenant('chat');
  await db.kv.set('b', 0);
  await chat.event(message('old', 1));
  isFull = true;
  const writes = [db.kv.set('a', 1), db.kv.delete('b'), chat.event(message('new', 2))];
  expect((await Promise.allSettled(writes)).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
  const known = async ({ kv, tenant }: Pick<IndexedDBSarvikDB, 'kv' | 'tenant'>) => [
    await kv.list({}),
    (await tenant('chat').query([{ kinds: [9], limit: 5 }])).map(({ id }) => id),
    (await tenant('chat').count([{ kinds: [9] }])).count,
  ];
  const both = [[{ key: 'a', value: 1 }], ['new', 'old'], 2];
  expect(await known({ kv: db.kv, tenant: (id) => db.tenant(id) })).toEqual(both);
  expect(onFull).toHaveBeenCalled();

  isFull = false;
  await vi.advanceTimersByTimeAsync(11_000);
  const next = reopened();
  await vi.waitFor(async () => expect(await known({ kv: next.kv, tenant: (id) => next.tenant(id) })).toEqual(both));
  next.close();
  stop();
  vi.useRealTimers();
});
