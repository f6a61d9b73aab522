import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent, NostrFilter, Rumor } from '../contracts/events.ts';
import { createEventStore } from './event-store.ts';
import { IndexedDBSarvikDB } from './indexed-db-sarvik-db.ts';

const db = new IndexedDBSarvikDB();
const store = createEventStore(() => db);
const RELAY = 'wss://groups.example';
let ids = 0;
const event = (fields: Partial<NostrEvent>): NostrEvent => ({
  id: `e${++ids}`,
  pubkey: 'ana',
  created_at: ids,
  kind: 1,
  tags: [],
  content: '',
  sig: 'signed',
  ...fields,
});

beforeEach(async () => {
  await Promise.all((await db.tenantIds()).map((id) => db.tenant(id).remove([{}])));
});

test.each<[string, Partial<NostrEvent>, string | undefined, string | undefined]>([
  ['an ordinary event', {}, undefined, 'main'],
  ['an ordinary event from a relay', {}, RELAY, 'main'],
  ['group metadata', { kind: 39_000 }, 'WSS://groups.example/', `nip29:${RELAY}`],
  ['a group message', { tags: [['h', 'g']] }, RELAY, `nip29:${RELAY}`],
  ['group metadata without a relay', { kind: 39_000 }, undefined, undefined],
  ['a group message from an invalid relay', { tags: [['h', 'g']] }, 'https://x', undefined],
  ['an ephemeral event', { kind: 20_001 }, undefined, undefined],
])('%s is stored in the expected tenant or not at all, and without its signature', async (_, fields, relay, tenant) => {
  const given = event(fields);
  await store.event(given, { relay });
  const { sig: _sig, ...rumor } = given;
  const { tenants } = await db.usage();
  expect(tenants).toEqual(tenant ? [{ id: tenant, rumors: 1 }] : []);
  expect(await store.tenant(tenant ?? 'main').query([{}])).toEqual(tenant ? [rumor] : []);
});

test('query and count find nothing for an invalid relay', async () => {
  await store.event(event({}));
  expect(await store.query([{}], { relay: 'https://x' })).toEqual([]);
  expect(await store.count([{}], { relay: '' })).toEqual({ count: 0, approximate: false });
});

test('concurrent lookups that differ only in their author share one query', async () => {
  const profiles = ['ana', 'ben', 'ana'].map((pubkey) => event({ pubkey, kind: 0 }));
  await Promise.all(profiles.map((profile) => store.event(profile)));
  const query = vi.spyOn(db.tenant('main'), 'query');
  const gone = new AbortController();
  const ask = (filter: NostrFilter, signal?: AbortSignal) => store.query([filter], { signal });

  const answers = Promise.all([
    ask({ kinds: [0], authors: ['ana'] }),
    ask({ authors: ['ben'], kinds: [0] }),
    ask({ kinds: [0], authors: ['cho'] }),
    ask({ kinds: [0], authors: ['ana'], limit: 1 }),
  ]);
  const left = ask({ kinds: [0], authors: ['dan'] }, gone.signal);
  gone.abort(new Error('left'));
  await expect(left).rejects.toThrow('left');

  const idsOf = (rows: readonly Rumor[]) => rows.map(({ id }) => id);
  const [first, second, third] = profiles.map(({ id }) => id);
  expect((await answers).map(idsOf)).toEqual([[third, first], [second], [], [third]]);
  expect(query.mock.calls.map(([[filter]]) => filter?.authors)).toEqual([['ana'], ['ana', 'ben', 'cho', 'dan']]);
});
