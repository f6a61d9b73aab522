import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { blocklistHash } from '#src/core/blocklist/blocklist-entry.ts';
import { refreshBlocklist } from '#src/core/blocklist/blocklist.ts';
import { resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { ChannelFixture, newMember } from '../channel.fixture.ts';
import {
  loadChannelMessagesById,
  loadRecentByChannel,
  loadRecentOf,
  queryChannelBefore,
  queryChannelPage,
  queryChannelRange,
  queryThreadReplies,
} from './channel-queries.ts';
import { queryChannelAppRumors, queryChannelAppState } from './app-queries.ts';
import { communityStore, toPlainRumor, toUnsignedEvent } from './community-store.ts';
import { controlSnapshotIds, pruneControlSnapshotMarks } from './control-snapshot-marks.ts';
import { loadFirstSeenAuthors } from './first-seen.ts';
import { ingestChannelMessages } from './ingest-channel-messages.ts';
import { liveChannelRumors, subscribeChannelRumors } from './live-rows.ts';
import { queryChannelMentions, searchChannelMessages } from './message-search.ts';
import { messageTextsOf, watchMessageTexts } from './message-texts.ts';
import { loadParkedWraps, parkWraps, removeParkedWraps } from './parked-wraps.ts';
import { loadPlaneRumors } from './plane-rumors.ts';
import { loadRekeyRumorsFor } from './rekey-rumors.ts';
import { removeStoredRumors, stripAuthorFromStore, sweepExpiredRumors } from './remove-rumors.ts';
import { resetCommunityStores } from './start-community-stores.ts';
import { ingestPlaneRumors } from './store-rumors.ts';
import { bumpStoreRevision, storeRevision } from './store-revision.ts';

const NOW = Math.floor(Date.now() / 1000);
const [ana, ben, troll] = [newMember(), newMember(), newMember()];

let general: ChannelFixture;
beforeEach(() => {
  setClockOffset(0);
  general = new ChannelFixture();
});

const take = (...rows: OpenedRumorRow[]) => ingestChannelMessages(general.communityIdHex, rows);
const page = () => queryChannelPage(general.communityIdHex, general.idHex, { limit: 50 });
const contentsOf = (rows: readonly { readonly content: string }[]) => rows.map(({ content }) => content);
const about = ({ rumorId }: { rumorId: string }, content: string, kind: number, from = ana, at = NOW) =>
  general.row(content, { kind, from, at, tags: [['e', rumorId]] });

describe('ingestChannelMessages', () => {
  test('passes messages to an open channel before it stores them, and notifies all readers afterwards', async () => {
    const handedOut: string[][] = [];
    const scopes: string[] = [];
    const releases = [
      subscribeChannelRumors(general.idHex, (rows) => handedOut.push(contentsOf(rows))),
      subscribeWireScopes((batch) => scopes.push(...batch)),
    ];
    const taking = take(await general.row('hello'), await general.row('gone', { tags: [['expiration', '1']] }));
    expect(handedOut).toEqual([['hello']]);
    expect(contentsOf(liveChannelRumors(general.idHex))).toEqual(['hello']);
    expect(await taking).toBe(true);
    expect(liveChannelRumors(general.idHex)).toEqual([]);
    expect(contentsOf(await page())).toEqual(['hello']);
    await vi.waitFor(() => expect(scopes).toEqual([`t2:${general.idHex}`]));
    for (const release of releases) release();
  });

  test('keeps messages that have only expired by a wrong clock', async () => {
    resetClockOffset();
    await take(await general.row('valid', { at: NOW - 90_000, tags: [['expiration', String(NOW - 3_600)]] }));
    setClockOffset(-86_400_000);
    expect(contentsOf(await page())).toEqual(['valid']);
  });

  test('keeps the time of an own message to the millisecond', async () => {
    const row = await general.row('mine');
    await take({ ...row, ms: row.createdAt * 1000 + 42, tags: row.tags.filter(([name]) => name !== 'ms') });
    expect(await page()).toMatchObject([{ ms: row.createdAt * 1000 + 42 }]);
  });

  test('stores only empty stubs for messages by a blocked author', async () => {
    const operator = generateSecretKey();
    vi.stubGlobal('ENV', { BLOCKLIST_AUTHORS: getPublicKey(operator) });
    const tags = [
      ['d', blocklistHash(troll.pubkey, 'user')],
      ['scope', 'user'],
      ['v', '1'],
      ['status', 'blocked'],
    ];
    const entry = finalizeEvent({ kind: 37_307, created_at: NOW, content: '', tags }, operator);
    const pool = { group: () => ({ query: async () => [entry] }) };
    const before = await general.row('before', { from: troll, tags: [['subject', 'x']] });
    await take(before);
    await refreshBlocklist(pool as unknown as Parameters<typeof refreshBlocklist>[0], { force: true });

    const message = await general.row('rude', {
      from: troll,
      tags: [
        ['p', ana.pubkey],
        ['subject', 'x'],
      ],
    });
    await take(message, await about(message, '+', 7, troll));
    expect(contentsOf(await page()).sort()).toEqual(['', 'before']);
    expect(await stripAuthorFromStore(general.communityIdHex, troll.pubkey)).toMatchObject([{ content: 'before' }]);
    const stubs = await page();
    expect(contentsOf(stubs)).toEqual(['', '']);
    expect(stubs.flatMap(({ tags: kept }) => kept.map(([name]) => name))).not.toContain('subject');
  });
});

describe('reading a channel', () => {
  test('reactions do not displace the edits of a message', async () => {
    const message = await general.row('draft', { at: NOW - 100 });
    const edit = await about(message, 'final', 3302, general.member, NOW - 90);
    const reactions = await Promise.all(
      Array.from({ length: 8 }, (_, index) => about(message, '+', 7, ana, NOW - index)),
    );
    await take(message, edit, ...reactions);
    const { communityIdHex, idHex } = general;
    const rows = await Promise.all([
      queryChannelPage(communityIdHex, idHex, { limit: 1 }),
      queryChannelBefore(communityIdHex, idHex, { until: NOW, skip: new Set(), limit: 1 }).then(({ events }) => events),
      loadChannelMessagesById(communityIdHex, idHex, [message.rumorId]),
      loadRecentOf(communityIdHex, idHex, { perChannel: 1 }).then(({ rumors }) => rumors),
    ]);
    for (const found of rows) expect(contentsOf(found)).toEqual(expect.arrayContaining(['draft', 'final']));
  });

  test.each([3, 300])(
    'loadRecentByChannel returns the newest messages of each channel, with %s stored in all',
    async (count) => {
      const { communityIdHex, idHex } = general;
      const empty = Array.from({ length: 40 }, () => newMember().pubkey as string as ChannelId);
      const rumor = await general.row('hello').then(toUnsignedEvent);
      const store = communityStore(communityIdHex);
      const idOf = (index: number) => index.toString(16).padStart(64, '0') as EventId;
      await Promise.all(
        Array.from({ length: count }, (_, index) =>
          store.event({ ...rumor, id: idOf(index), created_at: NOW - index }),
        ),
      );
      const recent = await loadRecentByChannel(communityIdHex, [...empty, idHex], { perChannel: 2 });
      expect([recent.size, recent.get(empty[0]!)]).toEqual([41, []]);
      expect(recent.get(idHex)?.map(({ rumorId }) => rumorId)).toEqual([idOf(0), idOf(1)]);
    },
  );

  test('a channel whose newest messages have expired does not count as read to its end', async () => {
    const disappearing = await general.row('gone soon', { at: NOW - 10, tags: [['expiration', `${NOW + 60}`]] });
    await take(await general.row('old', { at: NOW - 100 }), disappearing);
    const { communityIdHex, idHex } = general;
    vi.useFakeTimers({ now: (NOW + 61) * 1000, toFake: ['Date'] });
    const { readSinceMs, rumors } = await loadRecentOf(communityIdHex, idHex, { perChannel: 1 });
    vi.useRealTimers();
    expect([rumors, readSinceMs]).toEqual([[], (NOW - 10) * 1000]);
  });

  test('a deletion by staff is not displaced by later edits and deletions of the author', async () => {
    const message = await general.row('rude', { from: ben, at: NOW - 100 });
    const deletion = await about(message, 'rude indeed', 5, ana, NOW - 90);
    const noise = Array.from({ length: 6 }, (_, index) =>
      about(message, `again ${index}`, index % 2 ? 5 : 3302, ben, NOW - index),
    );
    await take(message, deletion, ...(await Promise.all(noise)));
    const rows = await loadChannelMessagesById(general.communityIdHex, general.idHex, [message.rumorId]);
    expect(contentsOf(rows)).toEqual(expect.arrayContaining(['rude', 'again 0', 'rude indeed']));
  });

  test('a member’s junk displaces no edits, deletions or votes of others', async () => {
    const [insult, price] = [
      await general.row('insult', { from: ben, at: NOW - 100 }),
      await general.row('Pay to the WRONG account', { from: ana, at: NOW - 99 }),
    ];
    const corrections = [
      await about(insult, 'by staff', 5, ana, NOW - 50),
      await about(price, 'Pay to the right account', 3302, ana, NOW - 50),
    ];
    const votes = await Promise.all([newMember(), newMember()].map((one) => about(price, 'vote', 1018, one, NOW - 50)));
    const reaction = await about(price, '👎', 7, ben, NOW - 51);
    const retraction = await about(reaction, 'taken back', 5, ben, NOW - 50);
    await take(insult, price, ...corrections, ...votes, reaction, retraction);
    const tags = [insult, price].map(({ rumorId }) => ['e', rumorId]);
    const spammer = newMember();
    const junk = await Promise.all(
      [5, 3302, 5, 1018].map((kind) => general.row('junk', { kind, from: spammer, at: NOW, tags })),
    );
    // Many of them are dated in the same second as the events that they are to hide.
    const flood = Array.from({ length: 1_600 }, (_, index) => ({
      ...junk[index % 4]!,
      rumorId: index.toString(16).padStart(64, '0') as EventId,
      content: `junk ${index}`,
      createdAt: NOW - (index < 1_300 ? 50 : index % 40),
    }));
    await take(...flood);
    const { communityIdHex, idHex } = general;
    const ids = [insult, price].map(({ rumorId }) => rumorId);
    const whole = await Promise.all([
      queryChannelPage(communityIdHex, idHex, { limit: 10 }),
      queryChannelBefore(communityIdHex, idHex, { until: NOW, skip: new Set(), limit: 10 }).then(
        ({ events }) => events,
      ),
    ]);
    for (const found of whole) {
      expect(found.filter(({ content }) => content === 'vote')).toHaveLength(2);
      expect(contentsOf(found)).toContain('taken back');
    }
    const others = await Promise.all([
      loadRecentOf(communityIdHex, idHex, { perChannel: 40 }).then(({ rumors }) => rumors),
      loadChannelMessagesById(communityIdHex, idHex, ids),
    ]);
    for (const found of [...whole, ...others]) {
      expect(contentsOf(found)).toEqual(expect.arrayContaining(['by staff', 'Pay to the right account']));
    }
  });

  test('pages and ranges omit no message of a second', async () => {
    const rows = await Promise.all(
      ['a', 'b', 'c', 'd', 'e'].map((text, index) => general.row(text, { at: index < 4 ? NOW : NOW - 5 })),
    );
    await take(...rows);
    const { communityIdHex, idHex } = general;
    const skip = new Set(rows.slice(0, 3).map(({ rumorId }) => rumorId as string));
    const before = await queryChannelBefore(communityIdHex, idHex, { until: NOW, skip, limit: 2 });
    expect(before).toMatchObject({ events: [{ content: 'd' }, { content: 'e' }], full: true });
    const range = (since: number) => queryChannelRange(communityIdHex, idHex, { since, until: NOW, limit: 3 });
    expect(await range(NOW - 9)).toEqual({ events: [], complete: false });
    const second = await range(NOW);
    expect([second.complete, contentsOf(second.events).sort()]).toEqual([true, ['a', 'b', 'c', 'd']]);
  });

  test('floods and future dates in a mini-app do not displace updates by other members', async () => {
    const say = (content: string, from: typeof ana, at: number) =>
      general.row(content, { kind: 3310, from, at, tags: [['i', 'chess']] });
    const junk = await say('junk', ben, NOW);
    const flood = Array.from({ length: 1_500 }, (_, index) => ({
      ...junk,
      rumorId: index.toString(16).padStart(64, '0') as EventId,
      createdAt: NOW - (index % 3),
    }));
    await take(await say('e4', ana, NOW - 10), await say('last', ana, NOW + 10_000_000), ...flood);
    const { communityIdHex, idHex } = general;
    const counts = ({ author }: { readonly author: string }) => author !== ben.pubkey;
    expect(contentsOf(await queryChannelAppState(communityIdHex, idHex, 'chess', { counts }))).toEqual(['e4']);
    expect(await queryChannelAppState(communityIdHex, idHex, 'chess')).toHaveLength(1_000);
    await take(await general.row('under the next key', { kind: 3310, at: NOW - 20, epoch: 1n }));
    expect(contentsOf(await queryChannelAppRumors(communityIdHex, idHex, 1n))).toEqual(['under the next key']);
  });

  test('replies are returned with their reactions, and with the deletion of a reaction', async () => {
    const root = await general.row('root');
    const reply = await general.row('reply', {
      kind: 1111,
      tags: [
        ['E', root.rumorId],
        ['e', root.rumorId],
      ],
    });
    const reaction = await about(reply, '+', 7);
    await take(root, reply, reaction, await about(reaction, 'undo', 5));
    const rows = await queryThreadReplies(general.communityIdHex, general.idHex, [root.rumorId]);
    expect(contentsOf(rows).sort()).toEqual(['+', 'reply', 'undo']);
  });

  test('search finds messages by their edited text, also new ones', async () => {
    const { communityIdHex, idHex } = general;
    const search = async (query: string, options = {}) =>
      contentsOf(await searchChannelMessages(communityIdHex, [idHex], { query, limit: 9, ...options }));
    const [old, plain] = [
      await general.row('an old ladder', { at: NOW - 9 }),
      await general.row('a Ladder', { at: NOW - 5 }),
    ];
    const gone = await general.row('a ladder of ice', { tags: [['expiration', String(NOW - 1)]] });
    await take(
      old,
      plain,
      gone,
      await about(old, 'a new bridge', 3302, general.member),
      await about(plain, 'bridge', 3302, ben),
    );

    let revisions = 0;
    const release = watchMessageTexts(communityIdHex, () => revisions++);
    const texts = messageTextsOf(communityIdHex)!;
    await texts.update();
    expect([await search('ladder'), await search('bridge')]).toEqual([['a Ladder'], ['an old ladder']]);
    expect(await search('', { until: NOW - 9 })).toEqual(['an old ladder']);
    expect([
      await search('', { isBy: (author: string) => author === ben.pubkey }),
      await search('', { media: 'links' }),
    ]).toEqual([[], []]);

    const before = revisions;
    await texts.update();
    expect(revisions).toBe(before);
    await take(
      await general.row('the newest ladder', { at: NOW }),
      await general.row('the first ladder', { at: NOW - 99 }),
    );
    await texts.update();
    expect(await search('ladder')).toEqual(['the newest ladder', 'a Ladder', 'the first ladder']);

    await removeStoredRumors(communityIdHex, [old.rumorId]);
    await take(await general.row('one more ladder', { at: NOW + 1 }));
    await texts.update();
    expect(await search('ladder')).toContain('one more ladder');
    release();
  });

  test('searchChannelMessages and queryChannelMentions apply their filters', async () => {
    const picture = 'https://media.example/cat.png';
    await take(
      await general.row(`Look at "this" ${picture}`),
      await general.row('look, no picture', { tags: [['p', ana.pubkey]] }),
      await general.row('hey @everyone', { from: ben }),
    );
    const { communityIdHex, idHex } = general;
    const release = watchMessageTexts(communityIdHex, () => {});
    await messageTextsOf(communityIdHex)?.update();
    const search = async (query: string, media?: 'images' | 'none') =>
      contentsOf(await searchChannelMessages(communityIdHex, [idHex], { query, media, limit: 9 }));
    expect(await search('LOOK')).toHaveLength(2);
    expect(await search('look -"this"', 'images')).toEqual([`Look at "this" ${picture}`]);
    expect(await search('look', 'none')).toEqual(['look, no picture']);
    expect(await search('"-"')).toEqual([]);
    release();
    const mentions = async (options: object) =>
      contentsOf(await queryChannelMentions(communityIdHex, [idHex], ana.pubkey, { limit: 9, ...options })).sort();
    expect(await mentions({ everyoneAuthors: [ana.pubkey] })).toEqual(['look, no picture']);
    expect(await mentions({ everyoneAnyone: true })).toEqual(['hey @everyone', 'look, no picture']);
  });

  test('loadFirstSeenAuthors keeps the earliest time of an author, also from history that arrives late', async () => {
    const seen = () =>
      loadFirstSeenAuthors(general.communityIdHex, general.idHex, { sinceMs: (NOW - 60) * 1000, limit: 9 });
    await take(await general.row('late', { from: ana, at: NOW - 30 }));
    expect(await seen()).toEqual(new Map([[ana.pubkey, (NOW - 30) * 1000]]));
    await take(await general.row('early', { from: ana, at: NOW - 5000 }));
    resetCommunityStores();
    await take(await general.row('earlier', { from: ana, at: NOW - 9000 }));
    expect(await seen()).toEqual(new Map([[ana.pubkey, (NOW - 9000) * 1000]]));
  });
});

describe('planes', () => {
  const plane = (row: OpenedRumorRow, kind: number, sealKind: 20013 | 20014, tags: string[][] = []) => ({
    ...row,
    kind,
    sealKind,
    tags,
  });

  test('store only their own kinds, and each change raises the store revision', async () => {
    const { communityIdHex } = general;
    const row = await general.row('edition');
    const other = await general.row('other');
    expect(await loadPlaneRumors(communityIdHex, 'control')).toEqual([]);
    const revision = storeRevision(communityIdHex);
    const rows = [plane(row, 3308, 20014), plane(other, 3308, 20013), plane(other, 3306, 20014)];
    expect(await ingestPlaneRumors(communityIdHex, rows, 'control')).toBe(true);
    expect(storeRevision(communityIdHex)).toBeGreaterThan(revision);
    expect(contentsOf(await loadPlaneRumors(communityIdHex, 'control'))).toEqual(['edition']);
    expect(await controlSnapshotIds(communityIdHex, row.streamPk)).toEqual(new Set([row.rumorId]));
    await pruneControlSnapshotMarks(communityIdHex, [ana.pubkey]);
    expect(await controlSnapshotIds(communityIdHex, row.streamPk)).toBeUndefined();

    const deletion = await about(row, '', 5);
    const before = storeRevision(communityIdHex);
    await take(deletion);
    expect(storeRevision(communityIdHex)).toBeGreaterThan(before);
  });

  test('are read incrementally, also after another tab has written', async () => {
    const { communityIdHex } = general;
    const edition = async (content: string) => plane(await general.row(content), 3308, 20014);
    await ingestPlaneRumors(communityIdHex, [await edition('first')], 'control');
    const [first] = await loadPlaneRumors(communityIdHex, 'control');
    await ingestPlaneRumors(communityIdHex, [await edition('second')], 'control');
    const both = await loadPlaneRumors(communityIdHex, 'control');
    expect(contentsOf(both)).toEqual(['second', 'first']);
    expect(both[1]).toBe(first);
    await communityStore(communityIdHex).event(toUnsignedEvent(await edition('elsewhere')));
    // The other tab hasn't announced it yet.
    expect(await loadPlaneRumors(communityIdHex, 'control')).toHaveLength(2);
    expect(await loadPlaneRumors(communityIdHex, 'control', { isNewest: true })).toHaveLength(3);
    bumpStoreRevision(communityIdHex);
    expect(contentsOf(await loadPlaneRumors(communityIdHex, 'control')).sort()).toEqual([
      'elsewhere',
      'first',
      'second',
    ]);
  });

  test('are read only once while this tab stores more entries', async () => {
    const { communityIdHex } = general;
    const edition = async (content: string) => plane(await general.row(content), 3308, 20014);
    await ingestPlaneRumors(communityIdHex, [await edition('first')], 'control');
    const store = communityStore(communityIdHex);
    const query = vi.spyOn(store, 'query');
    onTestFinished(() => query.mockRestore());
    const read = () => loadPlaneRumors(communityIdHex, 'control');
    await Promise.all([read(), read()]);
    const rows = await Promise.all(Array.from({ length: 20 }, (_, at) => edition(`${at}`)));
    const writes = rows.map((row) => ingestPlaneRumors(communityIdHex, [row], 'control'));
    // Some are in the database already, and this tab hasn't heard of it yet.
    const count = vi.spyOn(store, 'count').mockResolvedValue({ count: 10, approximate: false });
    await read();
    count.mockRestore();
    await Promise.all(writes);
    expect(await read()).toHaveLength(21);
    expect(query).toHaveBeenCalledOnce();
  });

  test('find rotations by scope and epoch', async () => {
    const scope = 'ab'.repeat(32);
    const rows = await Promise.all(['7', '8', 'x'].map((epoch) => general.row(epoch)));
    const rekeys = rows.map((row) =>
      plane(row, 3303, 20013, [
        ['scope', scope],
        ['newepoch', row.content],
      ]),
    );
    await ingestPlaneRumors(general.communityIdHex, rekeys, 'rekey');
    const wanted = [{ scopeIdHex: scope.toUpperCase(), newEpoch: 8n }];
    expect(contentsOf(await loadRekeyRumorsFor(general.communityIdHex, wanted))).toEqual(['8']);
  });
});

test('sweepExpiredRumors removes all expired events once relay time is known, even if many have the same second', async () => {
  const expired = await general.row('old', { tags: [['expiration', String(NOW - 1)]] });
  const store = communityStore(general.communityIdHex);
  const event = { id: '', pubkey: expired.author, kind: 9, content: '', created_at: NOW, tags: expired.tags };
  const ids = Array.from({ length: 1100 }, (_, index) => index.toString(16).padStart(64, '0'));
  await Promise.all(ids.map((id) => store.event({ ...event, id })));
  resetClockOffset();
  expect(await sweepExpiredRumors(general.communityIdHex)).toBe(0);
  setClockOffset(0);
  expect(await sweepExpiredRumors(general.communityIdHex)).toBe(1100);
  expect(await store.query([{}])).toEqual([]);
  expect(await sweepExpiredRumors(general.communityIdHex)).toBe(0);
});

test('parked wraps are returned with their signatures until they are removed', async () => {
  const wrap = { ...general.wrap(await general.seal('later')), sig: 'ab'.repeat(64) };
  const { pk } = general.stream().group;
  expect(await loadParkedWraps([pk])).toEqual([]);
  await parkWraps([wrap]);
  expect(await loadParkedWraps([ana.pubkey])).toEqual([]);
  expect(await loadParkedWraps([pk])).toEqual([wrap]);
  await removeParkedWraps([wrap.id]);
  expect(await loadParkedWraps([pk])).toEqual([]);
});

test('toPlainRumor reads a row with a malformed ms tag', () => {
  const event = { id: '' as EventId, pubkey: '', kind: 9, content: '', created_at: 7, tags: [['ms', '007']] };
  expect(toPlainRumor(event).ms).toBe(7000);
});
