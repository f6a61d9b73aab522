import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import { KV_DATABASE } from '../names/databases.ts';
import {
  clearFoldCache,
  deleteFolded,
  listFoldedKeys,
  readFolded,
  readFoldedCached,
  subscribeFolded,
  writeFolded,
} from './fold-cache.ts';
import { encodeFolded, parseFoldedJson } from './folded-json.ts';
import { IndexedDBKvStore } from './indexed-db-kv-store.ts';
import { getLocalDb } from './local-db.ts';

const { kv } = getLocalDb();
let keys = 0;
let key = '';
beforeEach(() => {
  clearFoldCache();
  key = `state:${++keys}`;
  vi.restoreAllMocks();
});

test.each([
  ['plain JSON', { a: [1, null, 'x', { b: true }] }],
  ['nested big integers, bytes, maps and sets', new Map([['k', new Set([2n ** 64n, new Uint8Array([0, 255])])]])],
  [
    'objects that contain the type marker of the encoding',
    { x: { __t: 'bigint', v: 'z' }, y: new Map([[1, { __t: 5, v: { __t: 'set' } }]]) },
  ],
  ['a member named __proto__', JSON.parse('{"__proto__":{"a":1},"b":2}')],
])('encodeFolded and parseFoldedJson preserve %s', (_, value) => {
  expect(parseFoldedJson(encodeFolded(value))).toEqual(value);
});

test.each([
  ['{"__t":"u8","v":"0aFfzz1"}', new Uint8Array([10, 255, 0])],
  ['{"__t":"bigint","v":"1.5"}', undefined],
  ['{', undefined],
])('parseFoldedJson handles the malformed text %s', (text, value) => expect(parseFoldedJson(text)).toEqual(value));

test('writeFolded skips an unchanged value, and notifies subscribers once per change', async () => {
  const set = vi.spyOn(kv, 'set');
  const heard: string[] = [];
  const release = subscribeFolded((changed) => heard.push(changed));
  await writeFolded(key, { n: 1n });
  await writeFolded(key, { n: 1n });
  await writeFolded(key, { n: 2n });
  release();
  await writeFolded(key, { n: 3n });
  expect(set).toHaveBeenCalledTimes(3);
  expect(heard).toEqual([key, key]);
  expect(await readFolded(key)).toEqual({ n: 3n });
  expect(await listFoldedKeys('state:')).toContain(key);
});

test('writeFolded writes the same value again if the last write failed', async () => {
  const heard = vi.fn<(key: string) => void>();
  const release = subscribeFolded(heard);
  vi.spyOn(kv, 'set').mockRejectedValueOnce(new Error('full'));
  await writeFolded(key, 'new');
  expect(await readFolded(key)).toBeUndefined();
  await writeFolded(key, 'new');
  expect(await readFolded(key)).toBe('new');
  // Values that don't fit stay in memory, so listeners are notified.
  expect(heard).toHaveBeenCalledTimes(2);
  release();
});

test('concurrent reads share one database read, and a write in the meantime wins', async () => {
  await kv.set(`folded:${key}`, '"old"');
  const get = vi.spyOn(kv, 'get');
  const reads = [readFoldedCached(key), readFoldedCached(key)];
  await writeFolded(key, 'written');
  expect(await Promise.all(reads)).toEqual(['written', 'written']);
  expect(await readFoldedCached(key)).toBe('written');
  expect(get).toHaveBeenCalledTimes(1);
});

test('a read that began before deleteFolded does not restore the deleted value', async () => {
  await kv.set(`folded:${key}`, '"old"');
  const reading = readFoldedCached(key);
  await deleteFolded(key);
  await reading;
  expect(await readFoldedCached(key)).toBeUndefined();
  await writeFolded(key, 'again');
  expect(await readFoldedCached(key)).toBe('again');
});

test('a value that another tab writes or deletes is read again, and subscribers are notified', async () => {
  const otherTab = new IndexedDBKvStore(KV_DATABASE);
  const heard: string[] = [];
  const release = subscribeFolded((changed) => heard.push(changed));
  await writeFolded(key, { n: 1 });
  const first = await readFoldedCached(key);
  expect(await readFoldedCached(`${key}:none`)).toBeUndefined();
  await Promise.all([otherTab.set(`folded:${key}`, '{"n":2}'), otherTab.set(`folded:${key}:none`, '3')]);
  await expect.poll(() => heard).toEqual([key, key, `${key}:none`]);
  expect([await readFoldedCached(key), await readFoldedCached(`${key}:none`)]).toEqual([{ n: 2 }, 3]);
  // After the other tab's change, the same value must be written again.
  await writeFolded(key, first);
  expect(await otherTab.get(`folded:${key}`)).toBe('{"n":1}');
  await otherTab.delete(`folded:${key}`);
  await expect.poll(() => readFoldedCached(key)).toBeUndefined();
  release();
  otherTab.close();
});
