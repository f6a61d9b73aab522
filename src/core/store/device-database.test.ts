// Tests the behaviour that the browser's database and those of the shells have in common.
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, describe, expect, test } from 'vitest';
import type { Rumor } from '../contracts/events.ts';
import type { KvSelector, SarvikDB } from '../contracts/store.ts';
import { IndexedDBSarvikDB } from './indexed-db-sarvik-db.ts';
import { NativeSarvikDB } from './native-sarvik-db.ts';
import type { SarvikDbBridge } from './sarvik-db-bridge.ts';

beforeEach(() => {
  globalThis.indexedDB = new IDBFactory();
});

const rumor = (id: string): Rumor => ({ id, pubkey: 'ana', created_at: 1, kind: 9, tags: [], content: '' });

/** A shell's database that exchanges real JSON and stores the data in the browser's database. Records each call. */
function shellBridge(db: SarvikDB, crossings: string[] = []): SarvikDbBridge {
  const noted = <T>(line: string, answer: Promise<T>) => (crossings.push(line), answer);
  return {
    query: ({ tenant, filters }) =>
      noted(
        'query',
        db
          .tenant(tenant)
          .query(JSON.parse(filters))
          .then((rows) => ({ rumors: JSON.stringify(rows) })),
      ),
    event: ({ tenant, rumors }) => {
      const events = JSON.parse(rumors) as Rumor[];
      return noted(
        `event ${events.map(({ id }) => id).join()}`,
        Promise.all(events.map((e) => db.tenant(tenant).event(e))),
      );
    },
    count: ({ tenant, filters }) => noted('count', db.tenant(tenant).count(JSON.parse(filters))),
    remove: ({ tenant, filters }) => noted('remove', db.tenant(tenant).remove(JSON.parse(filters))),
    tenants: async () => ({ tenants: JSON.stringify(await db.tenantIds()) }),
    forget: ({ ids }) => db.forget(JSON.parse(ids)),
    usage: () => Promise.reject(new Error('an older shell')),
    wipe: async () => {},
    kvOps: ({ ops }) => {
      type Wire = { op: 'get' | 'set' | 'delete' | 'list'; key: string; value: string } & KvSelector;
      const wires = JSON.parse(ops) as Wire[];
      const run = async ({ op, key, value, ...selector }: Wire): Promise<unknown> => {
        if (op === 'set') return db.kv.set(key, JSON.parse(value));
        if (op === 'delete') return db.kv.delete(key);
        if (op === 'get') return JSON.stringify(await db.kv.get(key));
        const entries = await db.kv.list(selector, selector as object);
        return entries.map((entry) => ({ key: entry.key, value: JSON.stringify(entry.value) }));
      };
      return noted(
        `kv ${wires.map(({ op }) => op).join()}`,
        Promise.all(wires.map(run)).then((results) => ({ results: JSON.stringify(results) })),
      );
    },
  };
}

describe.each<[string, () => SarvikDB]>([
  ['the browser', () => new IndexedDBSarvikDB()],
  ['a shell', () => new NativeSarvikDB(shellBridge(new IndexedDBSarvikDB()))],
])('the device database of %s', (_, open) => {
  test('runs operations on a key in the order of the calls', async () => {
    const { kv } = open();
    const answers = [
      kv.get('k'),
      kv.set('k', { n: 1 }),
      kv.get('k'),
      kv.delete('k'),
      kv.get('k'),
      kv.set('k', undefined),
    ];
    expect(await Promise.all(answers)).toEqual([undefined, undefined, { n: 1 }, undefined, undefined, undefined]);
    expect(await kv.get('k')).toBeNull();
  });

  test('update builds on the previous value, in the order of the calls', async () => {
    const { kv } = open();
    const add = (text: string) => (value: unknown) => `${value as string}${text}`;
    const done = [kv.set('k', 'a'), kv.update('k', add('b')), kv.update('k', add('c')), kv.get('k')];
    expect(await Promise.all(done)).toEqual([undefined, 'ab', 'abc', 'abc']);
    await Promise.all([kv.update('k', add('d')), kv.set('k', 'e')]);
    expect(await kv.get('k')).toBe('e');
    await kv.update('k', () => undefined);
    expect(await kv.list({})).toEqual([]);
    const fail = () => {
      throw new Error('can’t be changed');
    };
    await expect(kv.update('k', fail)).rejects.toThrow('can’t be changed');
  });

  test('a removed event can be stored again, even if it was removed while it was being written', async () => {
    const store = open().tenant('main');
    for (let turns = 0; turns < 10; turns++) {
      const event = rumor(`event ${turns}`);
      const writing = store.event(event);
      for (let turn = 0; turn < turns; turn++) await new Promise((resolve) => setImmediate(resolve));
      await store.remove([{ ids: [event.id] }]);
      await writing;
      await store.event(event);
      expect(await store.query([{ ids: [event.id] }])).toEqual([event]);
    }
  });

  test.each<[KvSelector, object, string[]]>([
    [{ prefix: 'a:' }, {}, ['a:1', 'a:2', 'a:3']],
    [{ prefix: 'a:' }, { limit: 2, reverse: true }, ['a:3', 'a:2']],
    [{ prefix: 'a:', start: 'a:2' }, { limit: 1 }, ['a:2']],
    [{ start: 'a:3', end: 'b:2' }, {}, ['a:3', 'b:1']],
    [{ prefix: 'a:', end: 'a' }, {}, []],
    [{ prefix: '\uffff' }, {}, ['\uffff1']],
    [{}, { limit: 1 }, ['a:1']],
  ])('kv.list(%j, %j) returns the matching entries in order', async (selector, options, keys) => {
    const { kv } = open();
    await Promise.all(['b:1', 'a:2', 'a:1', 'a:3', '\uffff1'].map((key) => kv.set(key, key)));
    expect(await kv.list(selector, options)).toEqual(keys.map((key) => ({ key, value: key })));
  });

  test('kv.list rejects a selector with a prefix and both bounds', async () => {
    const selector = { prefix: 'a', start: 'a1', end: 'a2' } as unknown as KvSelector;
    await expect(open().kv.list(selector)).rejects.toThrow(TypeError);
  });

  test('forget deletes an event from every tenant, and the event cannot be stored again', async () => {
    const db = open();
    const [main, community] = [db.tenant('main'), db.tenant('t2:c')];
    await Promise.all([main.event(rumor('x')), community.event(rumor('x')), main.event(rumor('y'))]);
    await db.forget(['x', 'x', '']);
    await community.event({ ...rumor('x') });
    expect(await db.usage()).toMatchObject({ tenants: [{ id: 'main', rumors: 1 }] });
  });
});

describe('the browser’s database', () => {
  test('a value that cannot be stored rejects, and concurrent writes succeed', async () => {
    const { kv } = new IndexedDBSarvikDB();
    const results = await Promise.allSettled([kv.set('bad', () => {}), kv.set('good', 1), kv.get('good')]);
    expect(results.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
    expect(await kv.get('good')).toBe(1);
  });

  test('an event that one tab forgets is deleted in other tabs, and not stored there again', async () => {
    const [here, there] = [new IndexedDBSarvikDB(), new IndexedDBSarvikDB()];
    const store = there.tenant('main');
    await store.event(rumor('kept')); // by now it has loaded the ids of deleted events
    await here.forget(['x']);
    await store.event(rumor('x')); // the notification hasn't arrived yet
    await expect.poll(() => store.query([{}])).toEqual([rumor('kept')]);
    await store.event(rumor('x'));
    expect(await store.query([{}])).toEqual([rumor('kept')]);
    for (const db of [here, there]) db.close();
  });

  test('concurrent updates in two tabs are all kept, and watch reports changes of the other tab', async () => {
    const [here, there] = [new IndexedDBSarvikDB(), new IndexedDBSarvikDB()];
    const heard: string[] = [];
    const release = there.kv.watch('list:', (keys) => heard.push(...keys));
    const add = (item: number) => (list: unknown) => [...((list as number[] | undefined) ?? []), item];
    const items = Array.from({ length: 20 }, (_, item) => item);
    await Promise.all(items.map((item) => (item % 2 ? here : there).kv.update('list:a', add(item))));
    expect(((await here.kv.get('list:a')) as number[]).toSorted((a, b) => a - b)).toEqual(items);
    heard.length = 0;
    await Promise.all([here.kv.set('list:b', 1), here.kv.set('other', 1), there.kv.set('list:own', 1)]);
    await here.kv.delete('list:b');
    await expect.poll(() => heard).toEqual(['list:b', 'list:b']);
    release();
    for (const db of [here, there]) db.close();
  });

  test('opens a database that a newer build has created', async () => {
    await new Promise((resolve) => {
      const request = indexedDB.open('ostrel:kv', 4);
      request.onupgradeneeded = () => {
        for (const store of ['kv', 'tenants', 'termed']) request.result.createObjectStore(store);
      };
      request.onsuccess = () => resolve(request.result.close());
    });
    const { kv } = new IndexedDBSarvikDB();
    await kv.set('k', 1);
    expect(await kv.get('k')).toBe(1);
  });

  test('without IndexedDB, reads return nothing and writes resolve', async () => {
    Object.assign(globalThis, { indexedDB: undefined });
    const { kv } = new IndexedDBSarvikDB();
    expect(await Promise.all([kv.set('k', 1), kv.get('k'), kv.list({}), kv.delete('k')])).toEqual([
      undefined,
      undefined,
      [],
      undefined,
    ]);
  });

  test('usage reports the entries and bytes of each key prefix', async () => {
    const db = new IndexedDBSarvikDB();
    await Promise.all([
      db.kv.set('folded:state:1', 'é'),
      db.kv.set('folded:state:2', 'éé'),
      db.kv.set('folded:other:1', 1),
      db.kv.set('plain', null),
    ]);
    expect((await db.usage()).kv).toEqual({
      entries: 4,
      bytes: 62,
      groups: [
        { group: 'folded:state', entries: 2, bytes: 38 },
        { group: 'folded:other', entries: 1, bytes: 15 },
        { group: 'plain', entries: 1, bytes: 9 },
      ],
    });
  });
});

describe('a shell’s database', () => {
  const crossings: string[] = [];
  beforeEach(() => void crossings.splice(0));

  test('gets concurrent writes in one call, and later reads include them', async () => {
    const store = new NativeSarvikDB(shellBridge(new IndexedDBSarvikDB(), crossings)).tenant('main');
    const writes = ['a', 'b'].map((id) => store.event(rumor(id)));
    expect(await store.query([{}])).toHaveLength(2);
    await Promise.all(writes);
    await store.event(rumor('a'));
    await store.remove([{ ids: ['a'] }]);
    await store.event(rumor('a'));
    expect(crossings).toEqual(['event a,b', 'query', 'remove', 'event a']);
  });

  test('is read once for concurrent reads of a key, until the key is written', async () => {
    const { kv } = new NativeSarvikDB(shellBridge(new IndexedDBSarvikDB(), crossings));
    await Promise.all([kv.get('k'), kv.get('k'), kv.set('k', 1), kv.get('k')]);
    expect(crossings).toEqual(['kv get,set,get']);
  });

  test('rejects writes and returns nothing for reads if the shell fails', async () => {
    const lost = () => Promise.reject(new Error('lost'));
    const db = new NativeSarvikDB({ ...shellBridge(new IndexedDBSarvikDB()), kvOps: lost, event: lost });
    const reads = [db.kv.get('k'), db.kv.list({ prefix: 'k' })];
    const writes = [db.kv.set('k', 1), db.kv.delete('k'), db.tenant('main').event(rumor('a'))];
    expect(await Promise.all(reads)).toEqual([undefined, []]);
    expect((await Promise.allSettled(writes)).map(({ status }) => status)).toEqual(Array(3).fill('rejected'));
  });

  test('lets an aborted query reject while a write is pending', async () => {
    const never = new Promise<never>(() => {});
    const store = new NativeSarvikDB({ ...shellBridge(new IndexedDBSarvikDB()), event: () => never }).tenant('main');
    void store.event(rumor('a'));
    const reader = new AbortController();
    const reading = store.query([{}], { signal: reader.signal });
    reader.abort(new Error('left'));
    await expect(reading).rejects.toThrow('left');
  });
});
