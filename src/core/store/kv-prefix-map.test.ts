import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { KvPrefixMap, resetKvPrefixMaps } from './kv-prefix-map.ts';
import { getLocalDb } from './local-db.ts';

const { kv } = getLocalDb();
let maps = 0;
async function storedMap(entries: Record<string, unknown>) {
  const prefix = `map${++maps}:`;
  await Promise.all(Object.entries(entries).map(([id, value]) => kv.set(prefix + id, value)));
  return { map: new KvPrefixMap<number>({ prefix }), prefix };
}

test('what changes while the stored entries are read is newer than they are', async () => {
  const { map } = await storedMap({ kept: 1, changed: 1, deleted: 1, empty: null });
  const warming = map.ready();
  map.set('changed', 2);
  map.delete('deleted');
  await warming;
  expect(map.ids().sort()).toEqual(['changed', 'kept']);
  expect(map.get('changed')).toBe(2);
});

test('a reset ends a read that has begun and keeps the stored entries', async () => {
  const { map } = await storedMap({ a: 1 });
  const warming = map.ready();
  resetKvPrefixMaps();
  await warming;
  expect(map.ids()).toEqual([]);
  await map.ready();
  expect(map.get('a')).toBe(1);
});

test('clearing deletes what was stored, not what is set afterwards', async () => {
  const { map, prefix } = await storedMap({ a: 1, b: 1 });
  const clearing = map.clear();
  map.set('b', 2);
  await clearing;
  expect(await kv.list({ prefix })).toEqual([{ key: `${prefix}b`, value: 2 }]);
});

test('tells what another tab has deleted from what no store could keep', async () => {
  const { map, prefix } = await storedMap({ a: 1, b: 1 });
  await map.ready();
  map.set('c', 1);
  const set = vi.spyOn(kv, 'set').mockRejectedValue(new Error('The device is full'));
  map.set('d', 1);
  set.mockRestore();
  await kv.delete(`${prefix}b`);
  expect(await Promise.all(['a', 'b', 'c', 'd'].map((id) => map.isStored(id)))).toEqual([true, false, true, true]);
  // Without a usable database reads find nothing.
  const get = vi.spyOn(kv, 'get').mockResolvedValue(undefined);
  expect(await map.isStored('a')).toBe(true);
  get.mockRestore();
});

test('one listener that fails keeps no other from hearing', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const map = new KvPrefixMap<number>({ prefix: 'heard:' });
  const heard = vi.fn<() => void>();
  map.subscribe(() => {
    throw new Error('drawn badly');
  });
  const release = map.subscribe(heard);
  map.set('a', 1);
  release();
  map.set('a', 2);
  expect(heard).toHaveBeenCalledTimes(1);
});
