import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import * as blocklist from '#src/core/blocklist/blocklist.ts';
import { resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { dm17DeletionTags } from '../protocol/rumor-tags.ts';
import { arrivalTimeOf, byArrival, dm17RowOf } from '../protocol/rumor.ts';
import { Person } from '../person.fixture.ts';
import type { Dm17ConversationRow, Dm17RumorRow } from '../types.ts';
import { loadAnsweredConversations, loadDmRows } from './conversation-list.ts';
import { fetchDm17RowsByIds, findDm17Message, queryDm17Conversation, readDm17Timer } from './conversation-rows.ts';
import { countDm17Unread } from '../read-marks/count-unread.ts';
import { mergeDm17ListRows } from './merge-list-rows.ts';
import { purgeBlockedAuthorRows, purgeExpiredDmRows } from './purge-rows.ts';
import { searchDm17Messages } from './search-messages.ts';
import { storeDm17Rows } from './store-rows.ts';
import { readNip04PullFloor, writeNip04PullFloor } from './synced-marks.ts';

const NOW = 1_800_000_000;
/** A new account for each test. */
let me: Person;
let [ana, bo] = [new Person(), new Person()];

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: NOW * 1000 });
  [me, ana, bo] = [new Person(), new Person(), new Person()];
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

type Fields = Partial<Pick<Dm17RumorRow, 'kind' | 'tags' | 'content' | 'createdAt' | 'arrivedAt'>>;

function from(author: Person, to: readonly Person[], { arrivedAt, ...fields }: Fields = {}): Dm17RumorRow {
  const row = dm17RowOf(author.rumor(to, fields), me.pubkey)!;
  return arrivedAt === undefined ? row : { ...row, arrivedAt };
}
const store = (...rows: readonly Dm17RumorRow[]) => storeDm17Rows(me.pubkey, rows);
const deletion = (author: Person, to: readonly Person[], { kind, rumorId }: Dm17RumorRow) =>
  from(author, to, { kind: 5, content: '', tags: dm17DeletionTags([], rumorId, kind) });
const contents = (rows: readonly Dm17RumorRow[]) => rows.map(({ content }) => content);
const latestOf = async () => (await loadDmRows(me.pubkey)).map(({ latest }) => latest.content);

test('loadDmRows lists each conversation once, with its newest message that still exists', async () => {
  const gone = from(ana, [me], { content: 'taken back', createdAt: NOW - 5 });
  await store(
    from(ana, [me], { content: 'first', createdAt: NOW - 50 }),
    from(me, [ana], { content: 'answer', createdAt: NOW - 40 }),
    gone,
    deletion(ana, [me], gone),
    // Users can't delete messages of others.
    deletion(ana, [me], from(me, [ana], { content: 'answer', createdAt: NOW - 40 })),
    from(bo, [me, ana], { content: 'a group', createdAt: NOW - 30 }),
    from(bo, [me], { content: 'over', createdAt: NOW - 2, tags: [['expiration', `${NOW - 1}`]] }),
    from(bo, [me], { kind: 3310, content: 'no message', createdAt: NOW }),
  );
  const list = await loadDmRows(me.pubkey);
  expect(list.map(({ latest, mine }) => [latest.content, mine])).toEqual([
    ['a group', false],
    ['answer', true],
  ]);
  expect(list[0]?.key).toBe(joinPeerKey([ana.pubkey, bo.pubkey].toSorted()));
  expect(await loadAnsweredConversations(me.pubkey)).toEqual([ana.pubkey]);
});

test('loadDmRows includes a message that is stored during the read', async () => {
  const reading = loadDmRows(me.pubkey);
  const writing = store(from(ana, [me], { content: 'just now' }));
  expect((await reading).map(({ latest }) => latest.content)).toEqual(['just now']);
  await writing;
});

test('messages are sorted by their arrival, whatever their date', async () => {
  const late = from(ana, [me], { content: 'slow clock', createdAt: NOW - 600, arrivedAt: NOW });
  await store(from(ana, [me], { content: 'in time', createdAt: NOW - 60 }), late);
  expect(await latestOf()).toEqual(['slow clock']);
  const page = await queryDm17Conversation(me.pubkey, [ana.pubkey], { limit: 1 });
  expect(contents(page.toSorted((a, b) => arrivalTimeOf(a) - arrivalTimeOf(b)))).toEqual(['in time', 'slow clock']);
});

test('consecutive messages stay in order, even if only some have an arrival time', async () => {
  const dates = [-3, -1, 0, 1, 3];
  const cameAt = (at: number) => (Math.abs(at) > 2 ? { arrivedAt: NOW } : {});
  await store(...dates.map((at) => from(ana, [me], { content: `${at}`, createdAt: NOW + at, ...cameAt(at) })));
  const rows = await queryDm17Conversation(me.pubkey, [ana.pubkey], {});
  expect(contents(rows.toSorted(byArrival)).map(Number)).toEqual(dates);
  expect(await latestOf()).toEqual(['3']);
});

test('a message that is dated in the future does not hide later ones', async () => {
  await store(
    from(ana, [me, bo], { content: 'fast clock', createdAt: NOW + 600, arrivedAt: NOW - 50 }),
    from(bo, [me, ana], { content: 'before', createdAt: NOW - 60 }),
    from(bo, [me, ana], { content: 'after', createdAt: NOW - 40 }),
  );
  expect(await latestOf()).toEqual(['after']);
});

test('of two messages in the same second, the list always shows the same one', async () => {
  const rows = ['one', 'other'].map((content) => from(ana, [me], { content, createdAt: NOW }));
  await store(...rows);
  const [stored] = await latestOf();
  for (const order of [rows, rows.toReversed()]) {
    const list = order.reduce<readonly Dm17ConversationRow[]>(
      (known, row) => mergeDm17ListRows(known, [row], me.pubkey),
      [],
    );
    expect(list.map(({ latest }) => latest.content)).toEqual([stored]);
  }
});

test.each([
  ['messages that arrived since the last visit', NOW - 100, 1],
  ['a late message although its date is earlier', NOW - 30, 1],
  ['nothing after the last arrival', NOW, 0],
])('countDm17Unread counts %s', async (_, lastRead, count) => {
  await store(
    from(ana, [me], { createdAt: NOW - 50, content: 'dated ahead of its arrival', arrivedAt: NOW - 200 }),
    from(ana, [me], { createdAt: NOW - 500, content: 'late', arrivedAt: NOW - 10 }),
    from(me, [ana], { createdAt: NOW - 5, content: 'own' }),
  );
  expect(await countDm17Unread(me.pubkey, [ana.pubkey], lastRead)).toBe(count);
});

test('messages are found by their words within a conversation, and its timer is read', async () => {
  const message = from(ana, [me], { content: 'Boats leave early' });
  const gone = from(ana, [me], { content: 'Boats leave too early' });
  await store(
    message,
    gone,
    deletion(ana, [me], gone),
    from(bo, [me], { content: 'boats again' }),
    from(ana, [me], { kind: 1740, tags: [['timer', '60']] }),
  );
  expect(contents(await searchDm17Messages(me.pubkey, 'boats early'))).toEqual(['Boats leave early']);
  const allowedConversationKeys = new Set<string>([bo.pubkey]);
  expect(contents(await searchDm17Messages(me.pubkey, 'boats', { allowedConversationKeys }))).toEqual(['boats again']);
  expect(await fetchDm17RowsByIds(me.pubkey, [bo.pubkey], [message.rumorId])).toEqual([]);
  expect(await readDm17Timer(me.pubkey, [ana.pubkey])).toBe(60);
});

test('findDm17Message returns the latest edit of a message, and undefined after its deletion', async () => {
  const first = from(ana, [me, bo], { content: 'Boats leave at six', createdAt: NOW - 50 });
  const second = from(ana, [me, bo], { content: 'At nine', createdAt: NOW - 50, tags: [['edited', `${NOW}`]] });
  const other = from(ana, [me, bo], { content: 'Bring coats', createdAt: NOW - 50 });
  await store(first, second, other);
  expect(await findDm17Message(me.pubkey, first.rumorId)).toMatchObject({ content: 'Boats leave at six' });
  await store(from(ana, [me, bo], { kind: 5, content: '', createdAt: NOW, tags: [['e', first.rumorId]] }));
  expect(await findDm17Message(me.pubkey, first.rumorId)).toEqual(second);
  await store(from(ana, [me, bo], { kind: 5, content: '', tags: [['e', second.rumorId]] }));
  expect(await findDm17Message(me.pubkey, first.rumorId)).toBeUndefined();
});

test('purgeExpiredDmRows removes expired messages once relay time is known, and notifies subscribers', async () => {
  onTestFinished(resetClockOffset);
  const scopes: string[] = [];
  const release = subscribeWireScopes((changed) => scopes.push(...changed));
  await store(from(ana, [me], { content: 'short', tags: [['expiration', `${NOW + 5}`]] }), from(ana, [me]));
  vi.setSystemTime((NOW + 5) * 1000);
  expect(await purgeExpiredDmRows(me.pubkey)).toBe(0);
  setClockOffset(0);
  expect(await purgeExpiredDmRows(me.pubkey)).toBe(1);
  await vi.waitFor(() => expect(scopes).toContain(`dm-thread:${ana.pubkey}`));
  release();
});

test('old and new messages of a blocked user are kept without their content', async () => {
  const reply: Fields = {
    content: 'x',
    tags: [
      ['e', 'a'.repeat(64)],
      ['subject', 'y'],
    ],
  };
  await store(from(ana, [me], { ...reply, createdAt: NOW - 9 }));
  await purgeBlockedAuthorRows(me.pubkey, ana.pubkey);
  vi.spyOn(blocklist, 'isUserBlocked').mockImplementation((pubkey: string) => pubkey === ana.pubkey);
  await store(from(ana, [me], reply), from(ana, [me], { kind: 7, content: '+' }));
  const stub = {
    content: '',
    tags: [
      ['p', me.pubkey],
      ['e', 'a'.repeat(64)],
    ],
  };
  expect(await queryDm17Conversation(me.pubkey, [ana.pubkey], {})).toMatchObject([stub, stub]);
});

test('mergeDm17ListRows returns the same list if nothing has changed', async () => {
  const row = from(ana, [me], { createdAt: NOW });
  const list = mergeDm17ListRows([], [row], me.pubkey);
  expect(mergeDm17ListRows(list, [row, from(ana, [me], { createdAt: NOW - 5 })], me.pubkey)).toBe(list);
  expect(mergeDm17ListRows(list, [from(me, [ana], { createdAt: NOW - 5 })], me.pubkey)[0]).toMatchObject({
    latest: row,
    mine: true,
  });
});

test('the date up to which legacy messages were read applies only to the same users', () => {
  const storage = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, text: string) => storage.set(key, text),
  });
  const relays = ['wss://one.example'];
  writeNip04PullFloor(me.pubkey, relays, ['b', 'a'], NOW);
  const floorFor = (peers: readonly string[]) => readNip04PullFloor(me.pubkey as Pubkey, relays, peers);
  expect([floorFor(['a', 'b']), floorFor(['a', 'b', 'c'])]).toEqual([NOW, undefined]);
  vi.unstubAllGlobals();
});
