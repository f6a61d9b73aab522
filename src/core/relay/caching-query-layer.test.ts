import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayClient, RelayMessage, RelayPool } from '../contracts/relay.ts';
import type { EventStore } from '../contracts/store.ts';
import { CachingQueryLayer } from './caching-query-layer.ts';
import { wasAskedFor } from './filter-limit.ts';

const hex = (n: number): string => n.toString(16).padStart(64, '0');
const [alice, bob] = ['a'.repeat(64), 'b'.repeat(64)] as const;
let count = 0;
const event = (fields: Partial<NostrEvent>): NostrEvent => ({
  id: hex(++count),
  pubkey: alice,
  created_at: 1,
  kind: 1,
  tags: [],
  content: '',
  sig: '',
  ...fields,
});
const eTags = (...ids: string[]): string[][] => ids.map((id) => ['e', id]);

/** The events on the relays, and the requests that they received. */
let held: NostrEvent[];
let requests: (readonly NostrFilter[])[];
let stored: NostrEvent[];
let layer: CachingQueryLayer;
/** Ends the answer that a single relay is sending. */
let endAnswer: () => void;

const query: RelayClient['query'] = async (filters) => {
  requests.push(filters);
  return held.filter((each) => wasAskedFor(each, filters));
};

beforeEach(() => {
  [held, requests, stored] = [[], [], []];
  const mayEnd = new Promise<void>((resolve) => (endAnswer = resolve));
  const client: RelayClient = {
    query,
    queryStrict: query,
    event: async () => {},
    async *req(filters): AsyncGenerator<RelayMessage, void> {
      for (const each of await query(filters)) yield ['EVENT', '', each];
      await mayEnd;
      yield ['EOSE', ''];
    },
  };
  const pool: RelayPool = {
    ...client,
    relay: () => client,
    group: () => client,
    asGuest: { relay: () => client },
    relays: new Map(),
    routeOf: () => [],
    writeRelays: [],
    close: async () => {},
    connect: () => {},
  };
  const store = { event: async (each: NostrEvent) => void stored.push(each) } as unknown as EventStore;
  layer = new CachingQueryLayer(pool, Promise.resolve(store));
});

test('concurrent lookups by id share requests of 50 ids, and each caller gets its own event', async () => {
  held = Array.from({ length: 120 }, () => event({}));
  const answers = await Promise.all(held.map(({ id }) => layer.query([{ ids: [id] }])));
  expect(answers).toEqual(held.map((each) => [each]));
  expect(requests.map(([filter]) => filter?.ids?.length)).toEqual([50, 50, 20]);
});

const [target, other] = [hex(0xe1), hex(0xe2)];

test.each<[string, NostrFilter[], Partial<NostrEvent>[], number[]]>([
  [
    'the newest reaction whose last event tag matches',
    [{ kinds: [7], authors: [alice], '#e': [target] }],
    [
      { kind: 7, tags: eTags(other, target), created_at: 5 },
      { kind: 7, tags: eTags(target), created_at: 4 },
      { kind: 7, tags: eTags(target, other), created_at: 9 },
    ],
    [0],
  ],
  [
    'the repost whose first event tag matches',
    [{ kinds: [6, 16], authors: [alice], '#e': [target] }],
    [
      { kind: 6, tags: eTags(other, target) },
      { kind: 16, tags: eTags(target, other) },
    ],
    [1],
  ],
  [
    'the notes that tag an event, each once',
    [{ kinds: [1], '#e': [target] }],
    [{ tags: eTags(target, target) }, { tags: eTags(other) }, { tags: eTags(other, target) }],
    [0, 2],
  ],
  [
    'the status of the requested author',
    [{ kinds: [30_315], authors: [alice], '#d': ['general'], limit: 1 }],
    [
      { kind: 30_315, tags: [['d', 'general']] },
      { kind: 30_315, tags: [['d', 'music']], created_at: 5 },
    ],
    [0],
  ],
  [
    'an addressable event by its d tag',
    [{ kinds: [30_078], authors: [alice], '#d': ['x'] }],
    [
      { kind: 30_078, tags: [['d', 'y']], created_at: 5 },
      { kind: 30_078, tags: [['d', 'x']] },
    ],
    [1],
  ],
  [
    'replies and quotes of one event',
    [
      { kinds: [1], '#e': [target], limit: 5 },
      { kinds: [1], '#q': [target] },
    ],
    [{ tags: eTags(target) }, { tags: [['q', target]] }, { tags: eTags(other) }],
    [0, 1],
  ],
  [
    'the newest edition of a profile',
    [{ kinds: [0], authors: [alice], limit: 1 }],
    [{ kind: 0 }, { kind: 0, created_at: 5 }, { kind: 0, pubkey: bob, created_at: 9 }],
    [1],
  ],
])('a batched lookup returns %s', async (_, filters, events, expected) => {
  held = events.map(event);
  // Another caller with a similar lookup, so that there is a batch to distribute.
  const neighbours = filters.map((filter) => ({
    ...filter,
    ...(filter['#e'] && { '#e': [other] }),
    ...(filter['#q'] && { '#q': [other] }),
    ...(filter['#d'] && filter.kinds?.[0] === 30_078 && { '#d': ['y'] }),
    ...(filter.limit === 1 && { authors: [bob] }),
  }));
  const [found] = await Promise.all([layer.query(filters), layer.query(neighbours)]);
  expect(found).toEqual(expected.map((index) => held[index]));
  expect(requests).toHaveLength(1);
});

test('missing profiles are requested a second time, and other requests pass unchanged', async () => {
  await Promise.all([alice, bob].map((author) => layer.query([{ kinds: [0], authors: [author], limit: 1 }])));
  await layer.query([{ kinds: [0], authors: [alice] }]);
  expect(requests).toEqual([
    [{ kinds: [0], authors: [alice, bob], limit: 2 }],
    [{ kinds: [0], authors: [alice, bob], limit: 2 }],
    [{ kinds: [0], authors: [alice] }],
  ]);
});

test('an aborted lookup rejects, and the other lookups of its batch still resolve', async () => {
  held = [event({}), event({})];
  const leaving = new AbortController();
  const gone = AbortSignal.abort(new Error('gone before'));
  const answers = Promise.allSettled([
    layer.query([{ ids: [held[0]!.id] }], { signal: leaving.signal }),
    layer.query([{ ids: [held[1]!.id] }]),
    layer.query([{ ids: [hex(0xdead)] }], { signal: gone }),
  ]);
  await Promise.resolve().then(() => leaving.abort(new Error('gone meanwhile')));
  expect(await answers).toMatchObject([
    { status: 'rejected', reason: { message: 'gone meanwhile' } },
    { status: 'fulfilled', value: [held[1]] },
    { status: 'rejected', reason: { message: 'gone before' } },
  ]);
});

describe('the client of a single relay', () => {
  const read = async (options?: Parameters<RelayClient['req']>[1]): Promise<string[]> => {
    const received: string[] = [];
    for await (const [type] of layer.relay('wss://relay.example').req([{ kinds: [1] }], options)) {
      received.push(type);
      if (type === 'EOSE') break;
    }
    return received;
  };

  test('sends identical queries once', async () => {
    held = [event({})];
    const relay = layer.relay('wss://relay.example');
    const answers = [
      relay.query([{ kinds: [1, 2] }]),
      layer.relay('wss://relay.example/').query([{ kinds: [2, 1] }]),
      relay.queryStrict([{ kinds: [1, 2] }]),
    ];
    expect(await Promise.all(answers)).toEqual([held, held, held]);
    expect(requests).toHaveLength(2);
  });

  test('shares a live request, but sends another for a subscriber that joins late', async () => {
    held = [event({}), event({})];
    const early = [read(), read()];
    await vi.waitFor(() => expect(stored).toHaveLength(2));
    const late = read();
    endAnswer();
    expect(await Promise.all([...early, late])).toEqual(Array.from({ length: 3 }, () => ['EVENT', 'EVENT', 'EOSE']));
    expect(requests).toHaveLength(2);
  });

  test('caches received events, except wraps and answers to requests with cache: false', async () => {
    held = [event({}), event({ kind: 1_059 })];
    endAnswer();
    await read({ cache: false });
    await layer.relay('wss://relay.example').query([{ kinds: [1, 1_059] }]);
    await vi.waitFor(() => expect(stored).toEqual([held[0]]));
  });
});
