import 'fake-indexeddb/auto';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { KV_DATABASE } from '../names/databases.ts';
import { IndexedDBKvStore } from './indexed-db-kv-store.ts';
import { KvPrefixMap, resetKvPrefixMaps } from './kv-prefix-map.ts';
import { getLocalDb } from './local-db.ts';

const { kv } = getLocalDb();
let maps = 0;
async function storedMap(entries: Record<string, unknown>) {
  const prefix = `map${++maps}:`;
  await Promise.all(Object.entries(entries).map(([id, value]) => kv.set(prefix + id, value)));
  return { map: new KvPrefixMap<number>({ prefix }), prefix };
}

test('changes made while the stored entries load take precedence over them', async () => {
  const { map } = await storedMap({ kept: 1, changed: 1, deleted: 1, empty: null });
  const warming = map.ready();
  map.set('changed', 2);
  map.delete('deleted');
  await warming;
  expect(map.ids().sort()).toEqual(['changed', 'kept']);
  expect(map.get('changed')).toBe(2);
});

test('resetKvPrefixMaps cancels a pending load and keeps the stored entries', async () => {
  const { map } = await storedMap({ a: 1 });
  const warming = map.ready();
  resetKvPrefixMaps();
  await warming;
  expect(map.ids()).toEqual([]);
  await map.ready();
  expect(map.get('a')).toBe(1);
});

test('latest returns the new value as soon as a subscriber is notified', async () => {
  const { map } = await storedMap({ deleted: 1, set: 1, updated: 1 });
  await map.ready();
  const changes = {
    deleted: () => map.delete('deleted'),
    set: () => map.set('set', 2),
    updated: () => void map.update('updated', () => 2),
  };
  for (const [id, change] of Object.entries(changes)) {
    const found = new Promise((resolve) => {
      const release = map.subscribe(() => {
        release();
        resolve(map.latest(id));
      });
    });
    change();
    const value = id === 'deleted' ? undefined : 2;
    expect([await found, map.get(id)]).toEqual([value, value]);
  }
});

test('clear deletes the stored entries, but not one that is set afterwards', async () => {
  const { map, prefix } = await storedMap({ a: 1, b: 1 });
  const clearing = map.clear();
  map.set('b', 2);
  await clearing;
  expect(await kv.list({ prefix })).toEqual([{ key: `${prefix}b`, value: 2 }]);
});

describe('with another tab', () => {
  let otherTab: IndexedDBKvStore;
  beforeEach(() => {
    otherTab = new IndexedDBKvStore(KV_DATABASE);
    return () => otherTab.close();
  });

  test('the map adopts changes of the other tab, unless this page changed the entry since', async () => {
    const { map, prefix } = await storedMap({ a: 1, b: 1, c: 1 });
    await map.ready();
    await Promise.all([otherTab.set(`${prefix}a`, 2), otherTab.delete(`${prefix}b`), otherTab.set(`${prefix}d`, 2)]);
    await expect.poll(() => [map.get('a'), map.get('b'), map.get('c'), map.get('d')]).toEqual([2, undefined, 1, 2]);
    const reading = map.latest('a');
    map.set('a', 3);
    expect([await reading, map.get('a')]).toEqual([3, 3]);
    map.reset();
    await otherTab.set(`${prefix}a`, 4);
    expect(await map.latest('a')).toBe(4);
  });

  test('the map ignores changes of the other tab if hearsOtherTabs is false', async () => {
    const map = new KvPrefixMap<number>({ prefix: 'own:', hearsOtherTabs: false });
    await map.ready();
    map.set('a', 1);
    await otherTab.set('own:a', 2);
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(map.get('a')).toBe(1);
  });

  test('concurrent updates of a list keep the additions of both tabs', async () => {
    const prefix = `map${++maps}:`;
    const map = new KvPrefixMap<readonly number[]>({ prefix });
    const add =
      (item: number) =>
      (list: readonly number[] = []) => [...list, item];
    await otherTab.update(`${prefix}a`, add(1) as (value: unknown) => unknown);
    const updates = [map.update('a', add(2)), map.update('a', add(3))];
    expect(map.get('a')).toEqual([2, 3]);
    await Promise.all(updates);
    expect(map.get('a')).toEqual([1, 2, 3]);
    const update = vi.spyOn(kv, 'update').mockRejectedValue(new Error('The device is full'));
    await map.update('a', add(4));
    update.mockRestore();
    expect([map.get('a'), await kv.get(`${prefix}a`)]).toEqual([
      [1, 2, 3, 4],
      [1, 2, 3, 4],
    ]);
  });
});

test('latest drops an entry that another tab deleted, but keeps one that could not be stored', async () => {
  const { map, prefix } = await storedMap({ a: 1, b: 1 });
  await map.ready();
  map.set('c', 1);
  const set = vi.spyOn(kv, 'set').mockRejectedValue(new Error('The device is full'));
  map.set('d', 1);
  set.mockRestore();
  await kv.delete(`${prefix}b`);
  expect(await Promise.all(['a', 'b', 'c', 'd'].map((id) => map.latest(id)))).toEqual([1, undefined, 1, 1]);
  // Without a usable database reads find nothing.
  const get = vi.spyOn(kv, 'get').mockResolvedValue(undefined);
  expect(await map.latest('a')).toBe(1);
  get.mockRestore();
});

test('a listener that throws does not prevent others from being notified', () => {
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
