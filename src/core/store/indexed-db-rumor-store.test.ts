import 'fake-indexeddb/auto';
import fc from 'fast-check';
import { afterEach, describe, expect, test } from 'vitest';
import type { NostrFilter, Rumor } from '../contracts/events.ts';
import { IndexedDBRumorStore } from './indexed-db-rumor-store.ts';

let stores = 0;
const opened: IndexedDBRumorStore[] = [];
const removed = new Set<string>();

function openStore(name = `store ${++stores}`, tenant = 'main') {
  const store = new IndexedDBRumorStore(name, tenant, async (ids) => new Set(ids.filter((id) => removed.has(id))));
  opened.push(store);
  return store;
}

afterEach(() => {
  for (const store of opened.splice(0)) store.close();
  removed.clear();
});

const rumor = (id: string, fields: Partial<Rumor> = {}): Rumor => ({
  id,
  pubkey: 'ana',
  created_at: 100,
  kind: 9,
  tags: [],
  content: '',
  ...fields,
});

const idsOf = (rows: readonly Rumor[]) => rows.map(({ id }) => id);

/** The expected result of a filter, computed as simply as possible. */
function expected(events: readonly Rumor[], filters: readonly NostrFilter[]): string[] {
  const newest = (rows: Rumor[]) => rows.sort((a, b) => b.created_at - a.created_at || (a.id < b.id ? -1 : 1));
  const found = filters.flatMap(({ ids, authors, kinds, since = 0, until = Infinity, limit, ...tags }) => {
    const rows = events.filter(
      (event) =>
        (!ids || ids.includes(event.id)) &&
        (!authors || authors.includes(event.pubkey)) &&
        (!kinds || kinds.includes(event.kind)) &&
        event.created_at >= since &&
        event.created_at <= until &&
        Object.entries(tags).every(([key, values]) =>
          event.tags.some(([name, value]) => `#${name}` === key && (values as string[]).includes(value ?? '')),
        ),
    );
    return newest(rows).slice(0, limit);
  });
  return idsOf(newest([...new Set(found)]));
}

const names = fc.constantFrom('ana', 'ben', 'cho');
const kinds = fc.constantFrom(0, 7, 9);
const times = fc.integer({ min: 1, max: 12 });
/** Most fields are missing, so that most filters match something. */
const maybe = <T>(value: fc.Arbitrary<T>) =>
  fc.oneof({ weight: 3, arbitrary: fc.constant(undefined) }, { weight: 1, arbitrary: value });
const few = <T>(values: fc.Arbitrary<T>) => fc.array(values, { minLength: 1, maxLength: 3 });
const events = fc
  .array(
    fc.record({
      pubkey: names,
      kind: kinds,
      created_at: times,
      tags: fc.array(fc.tuple(fc.constantFrom('e', 'p'), names), { maxLength: 3 }),
    }),
    { minLength: 100, maxLength: 200 },
  )
  .map((list) => list.map((fields, index) => rumor(`id${(index * 37) % 211}`, fields)));
const filter = fc
  .record({
    ids: maybe(fc.array(fc.integer({ min: 0, max: 210 }).map((n) => `id${n}`))),
    authors: maybe(few(names)),
    kinds: maybe(few(kinds)),
    '#e': maybe(few(names)),
    '#p': maybe(few(names)),
    since: maybe(times),
    until: maybe(times),
    limit: fc.option(fc.integer({ min: 1, max: 4 }), { nil: undefined, freq: 3 }),
  })
  .map(
    (fields) => Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as NostrFilter,
  );

describe.each([
  ['can read an index backwards', true],
  ['can only read an index forwards', false],
])('in a browser that %s', (_, backwards) => {
  const { getAllRecords } = IDBIndex.prototype as { getAllRecords?: unknown };
  test('query and count return the same as a plain filter over all events', async () => {
    if (!backwards) delete (IDBIndex.prototype as { getAllRecords?: unknown }).getAllRecords;
    try {
      await fc.assert(
        fc.asyncProperty(events, fc.array(filter, { minLength: 1, maxLength: 2 }), async (list, filters) => {
          const store = openStore();
          await Promise.all(list.map((event) => store.event(event)));
          const wanted = expected(list, filters);
          expect(idsOf(await store.query(filters))).toEqual(wanted);
          expect(await store.count(filters)).toEqual({ count: wanted.length, approximate: false });
          store.close();
        }),
        { numRuns: 200 },
      );
    } finally {
      Object.assign(IDBIndex.prototype, { getAllRecords });
    }
  });
});

test('a query finds few events among many, even if hundreds share a second', async () => {
  const store = openStore();
  const channel = { tags: [['channel', 'general']] };
  const busy = Array.from({ length: 900 }, (_, n) =>
    rumor(`m${String(n).padStart(3, '0')}`, { ...channel, created_at: 50 + Math.floor(n / 300) }),
  );
  const polls = [3, 2, 1].map((n) => rumor(`poll${n}`, { ...channel, created_at: n, kind: 1068 }));
  await Promise.all([...busy, ...polls].map((event) => store.event(event)));
  const ask = async (filter: NostrFilter) => idsOf(await store.query([{ '#channel': ['general'], ...filter }]));
  expect(await ask({ kinds: [1068], limit: 2 })).toEqual(['poll3', 'poll2']);
  expect(await ask({ kinds: [1068] })).toEqual(['poll3', 'poll2', 'poll1']);
  expect(await ask({ limit: 2 })).toEqual(['m600', 'm601']);
  expect((await ask({ limit: 901 })).slice(-2)).toEqual(['m299', 'poll3']);
}, 20_000);

test('a forgotten event is not stored again', async () => {
  const store = openStore();
  removed.add('old');
  await Promise.all([store.event(rumor('old')), store.event(rumor('new'))]);
  expect(idsOf(await store.query([{}]))).toEqual(['new']);
});

test('an event that is forgotten while it is being written is deleted again', async () => {
  let asked = 0;
  const store = new IndexedDBRumorStore('race', 'main', async () => new Set(asked++ > 0 ? ['racing'] : []));
  await Promise.all([store.event(rumor('racing')), store.event(rumor('kept'))]);
  await store.quiesce();
  expect(idsOf(await store.query([{}]))).toEqual(['kept']);
  store.close();
});

test('an event that cannot be stored rejects, and concurrent writes succeed', async () => {
  const store = openStore();
  const hostile = { ...rumor('x'), id: null } as unknown as Rumor;
  const [good, bad] = await Promise.allSettled([store.event(rumor('good')), store.event(hostile)]);
  expect([good.status, bad.status]).toEqual(['fulfilled', 'rejected']);
  expect(idsOf(await store.query([{}]))).toEqual(['good']);
});

test('a removed event can be stored again', async () => {
  const store = openStore();
  await store.event(rumor('a'));
  await store.remove([{ kinds: [9] }]);
  expect(await store.query([{}])).toEqual([]);
  await store.event(rumor('a'));
  expect(await store.query([{}])).toEqual([rumor('a')]);
});

const message = (id: string, peer: string, createdAt: number, content: string) =>
  rumor(id, { created_at: createdAt, content, tags: [['peer', peer]] });
const messages = [
  message('1', 'ana', 10, 'Hello there'),
  message('2', 'ana', 20, 'hello, and goodbye'),
  message('3', 'ben', 15, 'Lunch at 12:30?'),
  message('4', 'ben', 40, 'goodbye'),
  message('5', 'cho', 30, 'hello'),
  rumor('6', { created_at: 50, content: 'hello from nobody' }),
];
const peerTerms = ({ tags }: Rumor) => tags.map(([, peer]) => `conv:${peer}`);

describe('search', () => {
  /** Stores events before the terms are known, as an older build did. */
  async function openMessages() {
    const name = `letters ${++stores}`;
    const before = openStore(name);
    await Promise.all(messages.map((event) => before.event(event)));
    before.close();
    const store = openStore(name);
    let marked = false;
    store.installTerms(peerTerms, { isTermed: async () => marked, setTermed: async () => void (marked = true) });
    return store;
  }

  test.each<[string, NostrFilter, string[]]>([
    ['words in any case', { search: 'HELLO' }, ['6', '5', '2', '1']],
    ['messages with one word and without another', { search: 'hello -goodbye' }, ['6', '5', '1']],
    ['a quoted word with a colon', { search: '"12:30?"' }, ['3']],
    ['a term', { search: 'conv:ana' }, ['2', '1']],
    ['a term combined with a word', { search: 'conv:ben goodbye', limit: 1 }, ['4']],
    ['the latest message of each conversation', { search: 'distinct:conv' }, ['4', '5', '2']],
    ['the latest message of each conversation until a date', { search: 'distinct:conv', until: 25 }, ['2', '3']],
    ['the latest message of each conversation since a date', { search: 'distinct:conv', since: 25 }, ['4', '5']],
    [
      'the latest message of each conversation that contains a word',
      { search: 'distinct:conv hello', limit: 1 },
      ['5'],
    ],
    ['nothing for two distinct: terms', { search: 'distinct:conv distinct:x' }, []],
    ['nothing for empty quotes', { search: '""' }, []],
  ])('finds %s', async (_, filter, ids) => {
    const store = await openMessages();
    expect(idsOf(await store.query([filter]))).toEqual(ids);
  });

  test('writes do not wait until the latest messages of all conversations are read', async () => {
    const store = openStore();
    store.installTerms(peerTerms, { isTermed: async () => true, setTermed: async () => {} });
    const many = Array.from({ length: 600 }, (_, at) => message(`${1_000 + at}`, `peer ${at}`, at, 'hello'));
    await Promise.all(many.map((event) => store.event(event)));
    const reading = store.query([{ search: 'distinct:conv' }]);
    const write = async () => {
      for (const id of ['7', '8', '9']) await store.event(message(id, 'ana', 700, 'hello'));
      return 'written';
    };
    expect(await Promise.race([reading, write()])).toBe('written');
    expect(idsOf(await reading)).toEqual(expect.arrayContaining(idsOf(many)));
  });

  test('a conversation is found although its latest message is deleted during the read', async () => {
    const store = openStore();
    store.installTerms(peerTerms, { isTermed: async () => true, setTermed: async () => {} });
    const many = Array.from({ length: 600 }, (_, at) => message(`${1_000 + at}`, `peer ${at}`, at, 'hello'));
    const earlier = message('1', 'peer 999', 1, 'hello');
    await Promise.all([earlier, message('2', 'peer 999', 2, 'bye'), ...many].map((event) => store.event(event)));
    const reading = store.query([{ search: 'distinct:conv' }]);
    await store.remove([{ ids: ['2'] }]);
    expect(idsOf(await reading)).toContain(earlier.id);
  });

  test('a tenant without installed terms finds nothing by a term', async () => {
    const store = openStore();
    await store.event(messages[0] as Rumor);
    expect(await store.query([{ search: 'conv:ana' }, { search: 'distinct:conv' }])).toEqual([]);
  });
});
