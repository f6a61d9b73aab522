import 'fake-indexeddb/auto';
import { finalizeEvent } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds, resetClockOffset, setClockOffset, sleep, steadyMs } from '#src/core/clock.ts';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import { CachingQueryLayer } from '#src/core/relay/caching-query-layer.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { type NotifyCandidate, onNotifyCandidates } from '#src/core/wire/notify-candidates.ts';
import { routeWireEvents } from '#src/core/wire/router.ts';
import { startWire } from '#src/core/wire/start-wire.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { buildJoinRumor, buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { REKEY_KIND } from '#src/community/protocol/kinds.ts';
import type { CommunityChannel, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { ChannelFixture, newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { openWraps } from '../control/planes/open-wraps.ts';
import { wrapControlEdition } from '../control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '../control/wrap-guestbook-rumor.ts';
import { clearKeyWaits, setKeyWait } from '../keys/keys-known.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import { communityStore } from '../store/community-store.ts';
import { subscribeChannelRumors } from '../store/live-rows.ts';
import { ingestChannelMessages } from '../store/ingest-channel-messages.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { markPlaneWrapsSeen } from '../store/seen-wraps.ts';
import { startCommunityStores } from '../store/start-community-stores.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { awaitsKeyCheck, noteKeyCheck, watchForNewKeys } from './check-keys.ts';
import { gatherWirePlanes, nextKeyStreams } from './gather-wire-planes.ts';
import { followStreams, startCommunityWire } from './start-community-wire.ts';
import type { WireChannelInput } from './types.ts';

const NOW = Math.floor(Date.now() / 1000);
const me = newMember();

let relays: [TestRelay, TestRelay];
let pool: CachingQueryLayer;
let general: ChannelFixture;
/** The rows that an open channel has received. */
let shown: OpenedRumorRow[];
let candidates: NotifyCandidate[];
let releases: Release[];

const channelInput = (rules: Partial<WireChannelInput> = {}): WireChannelInput => {
  const channel = general.channel();
  return {
    relays: relays.map(({ url }) => url),
    communityIdHex: general.communityIdHex,
    banned: new Set(),
    mentionEveryoneAuthors: new Set(),
    channel: { ...channel, current: channel.streams[0] } as unknown as CommunityChannel,
    ...rules,
  };
};
const write = async (content: string, fields?: Parameters<ChannelFixture['seal']>[1]) =>
  general.wrap(await general.seal(content, fields));
const texts = () => shown.map(({ content }) => content);

beforeEach(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const routed = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  pool = new CachingQueryLayer(routed);
  general = new ChannelFixture();
  [shown, candidates] = [[], []];
  startCommunityStores();
  releases = [
    routed.watch(),
    startCommunityWire(me.pubkey),
    startWire({ nostr: pool, eventStore: getEventStore() }),
    subscribeChannelRumors(general.idHex, (rows) => shown.push(...rows)),
    onNotifyCandidates((found) => candidates.push(...found)),
  ];
});
afterEach(async () => {
  for (const release of releases.toReversed()) release();
  vi.useRealTimers();
  await runExitResets();
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

test('a live message is shown immediately, also from relays that require a login', async () => {
  for (const relay of relays) relay.script({ login: 'streams' });
  registerStreamAuthKeys([general.stream().group]);
  followStreams({ channels: [channelInput()], planes: [] });
  await expect
    .poll(() => relays.map(({ received }) => received.some(([type]) => type === 'REQ')))
    .toEqual([true, true]);
  const wrap = await write('hello');
  for (const relay of relays) relay.add(wrap);
  await vi.waitFor(() => expect(texts()).toEqual(['hello']), { interval: 5 });
});

test('messages that two relays send after an absence are shown once and stored', async () => {
  const wraps = await Promise.all(Array.from({ length: 60 }, (_, age) => write(`${age}`, { at: NOW - age })));
  for (const relay of relays) relay.add(...wraps);
  followStreams({ channels: [channelInput()], planes: [] });
  const stored = async () => (await communityStore(general.communityIdHex).count([{ kinds: [9] }])).count;
  await expect.poll(stored).toBe(60);
  expect(texts().toSorted()).toEqual(wraps.map((_, age) => `${age}`).toSorted());
});

test.each([
  ['', 0],
  [' and the clock was an hour ahead when the page opened', 3_600],
])('a message notifies once, even if a history read has stored it first%s', async (_, aheadSecs) => {
  setClockOffset(-aheadSecs * 1000);
  onTestFinished(resetClockOffset);
  const input = channelInput();
  followStreams({ channels: [input], planes: [] });
  await expect.poll(() => relays.every(({ received }) => received.some(([type]) => type === 'REQ'))).toBe(true);
  const at = nowSeconds();
  const wraps = [await write('read before', { at }), await write('new', { at })];
  await ingestChannelMessages(general.communityIdHex, await openChatBatch(wraps.slice(0, 1), input.channel));
  markPlaneWrapsSeen([wraps[0]!.id]);
  for (const relay of relays) relay.add(...wraps);
  await expect.poll(() => candidates.map(({ content = '' }) => content).toSorted()).toEqual(['new', 'read before']);
});

test('a message that waits for the member list delays neither the next one nor its notification', async () => {
  let listArrives = () => {};
  const list = new Promise<void>((resolve) => (listArrives = resolve));
  const isOld = (rows: readonly OpenedRumorRow[] = []) => rows.some(({ content }) => content === 'under an old key');
  setKeyWait(general.communityIdHex, async (rows) => (isOld(rows) ? list : undefined));
  onTestFinished(clearKeyWaits);
  followStreams({ channels: [channelInput()], planes: [] });
  await expect.poll(() => relays[0].received.some(([type]) => type === 'REQ')).toBe(true);
  relays[0].add(await write('under an old key'));
  await sleep(100);
  relays[0].add(await write('next'));
  await expect.poll(() => [texts(), candidates.map(({ content }) => content)]).toEqual([['next'], ['next']]);
  listArrives();
  await expect.poll(() => candidates.map(({ content }) => content)).toEqual(['next', 'under an old key']);
});

test('a message does not wait until control entries are stored', async () => {
  const { communityIdHex } = general;
  const { group } = new ChannelFixture().stream();
  const urls = relays.map(({ url }) => url);
  const planes = [{ plane: 'control', communityIdHex, relays: urls, groups: [group], refounded: false } as const];
  followStreams({ channels: [channelInput()], planes });
  await expect.poll(() => relays[0].received.some(([type]) => type === 'REQ')).toBe(true);
  const store = communityStore(communityIdHex);
  const event = store.event.bind(store);
  let isFree = () => {};
  const free = new Promise<void>((resolve) => (isFree = resolve));
  const busy = vi.spyOn(store, 'event').mockImplementation(async (rumor) => {
    if (rumor.kind === 3308) await free;
    await event(rumor);
  });
  onTestFinished(() => busy.mockRestore());
  const signer = new SecretKeySigner(me.sk);
  const edition = buildStreamRumor({ kind: 3308, content: '{}', tags: [], pubkey: me.pubkey, ms: NOW * 1000 });
  relays[0].add(await wrapControlEdition(edition, group, signer));
  await sleep(50);
  relays[0].add(await write('next'));
  await expect.poll(texts).toEqual(['next']);
  isFree();
  await expect.poll(async () => (await loadPlaneRumors(communityIdHex, 'control')).length).toBe(1);
});

test('a message that could not be stored is received again on the next visit', async () => {
  const store = communityStore(general.communityIdHex);
  const full = vi.spyOn(store, 'event').mockRejectedValue(new Error('no room'));
  followStreams({ channels: [channelInput()], planes: [] });
  await expect.poll(() => relays[0].received.some(([type]) => type === 'REQ')).toBe(true);
  relays[0].add(await write('first'));
  await expect.poll(texts).toEqual(['first']);
  full.mockRestore();
  vi.useFakeTimers({ toFake: ['Date'], now: (NOW + 200) * 1000 });
  relays[0].add(await write('second', { at: NOW + 200 }));
  await expect.poll(texts).toEqual(['first', 'second']);

  releases[2]?.();
  releases.push(startWire({ nostr: pool, eventStore: getEventStore() }));
  await expect.poll(async () => (await store.count([{ kinds: [9] }])).count).toBe(2);
});

test('a message received before its key is opened once the key is known', async () => {
  const scopes: string[] = [];
  releases.push(subscribeWireScopes((changed) => scopes.push(...changed)));
  const wrap = await write('early');
  await routeWireEvents(getEventStore(), [wrap], { live: true });
  await expect.poll(() => scopes).toContain(`t2park:${wrap.pubkey}`);
  followStreams({ channels: [channelInput()], planes: [] });
  await expect.poll(texts).toEqual(['early']);
});

describe('notification candidates', () => {
  const other = newMember();
  const toMe = [['p', me.pubkey]];
  const path = (messageId: string) => `/c/${general.communityIdHex}/${general.idHex}/m/${messageId}`;
  const candidatesOf = async (
    fields: { kind?: number; tags?: string[][]; from?: typeof me },
    rules: Partial<WireChannelInput> = {},
    content = '  many\n words  ',
  ) => {
    const input = channelInput(rules);
    followStreams({ channels: [input], planes: [] });
    await routeWireEvents(getEventStore(), [await write(content, { from: other, ...fields })], { live: true });
    return candidates;
  };

  test('include a message with its text, path and nickname', async () => {
    const [candidate] = await candidatesOf({}, { nicknames: { [other.pubkey]: 'Ana' } });
    const room = `t2:${general.idHex}`;
    expect(candidate).toMatchObject({
      body: 'many words',
      mention: false,
      roomKey: room,
      readKey: room,
      authorNickname: 'Ana',
    });
    expect(candidate?.path).toBe(path(shown[0]!.rumorId));
  });

  test.each<[string, Parameters<typeof candidatesOf>, Partial<NotifyCandidate>[]]>([
    ['include a mention', [{ tags: toMe }], [{ mention: true }]],
    [
      'include a mention of the user’s role',
      [
        { tags: [['role', 'a'.repeat(64)]] },
        { roleMentions: [{ id: 'a'.repeat(64), name: 'crew', anyone: true }] },
        'come on, @crew',
      ],
      [{ mention: true }],
    ],
    [
      'include a mention of everyone',
      [{}, { mentionEveryoneAuthors: new Set([other.pubkey]) }, 'Dinner, @everyone!'],
      [{ everyone: true, mention: false }],
    ],
    [
      'include a reaction to the user’s message',
      [{ kind: 7, tags: [...toMe, ['e', 'b'.repeat(64)]] }, {}, '🔥'],
      [{ reaction: true, reactionEmoji: '🔥' }],
    ],
    ['exclude a reaction to another member’s message', [{ kind: 7 }, {}, '🔥'], []],
    [
      'include a reply to the user in a thread',
      [{ kind: 1111, tags: [...toMe, ['E', 'b'.repeat(64)]] }],
      [{ mention: true, threadReply: true, path: expect.stringContaining(`/t/${'b'.repeat(64)}/`) }],
    ],
    ['exclude other replies in threads', [{ kind: 1111, tags: [['E', 'b'.repeat(64)]] }], []],
    ['exclude an edit', [{ kind: 3302, tags: toMe }], []],
    ['exclude the user’s own message', [{ from: me }], []],
    ['exclude a banned author', [{}, { banned: new Set([other.pubkey]) }], []],
    ['exclude an author who may not write in the channel', [{}, { sendDenied: new Set([other.pubkey]) }], []],
    [
      'exclude an author who is not a writer of the restricted channel',
      [{}, { postAuthors: new Set([me.pubkey]) }],
      [],
    ],
    [
      'exclude an author in a time-out',
      [{}, { timeouts: [{ pk: other.pubkey, fromSecs: NOW - 60, until: NOW + 600 }] }],
      [],
    ],
    [
      'include an author whose time-out has ended',
      [{}, { timeouts: [{ pk: other.pubkey, fromSecs: 0, until: NOW - 60 }] }],
      [{ kind: 9 }],
    ],
  ])('%s', async (_, args, expected) => expect(await candidatesOf(...args)).toMatchObject(expected));

  test('exclude a stranger under a key that was just replaced', async () => {
    const owner = newMember();
    const { community: founded } = freshCommunity('Harbour', owner.pubkey, []);
    const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
    const community = { ...withNewRoot(founded, root, NOW + 1), idHex: general.communityIdHex };
    const [list] = buildSnapshotRumors(owner.pubkey, [owner.pubkey, other.pubkey], 'ab'.repeat(32), NOW * 1_000);
    const stream = currentGuestbookStreamKey(community);
    const wrap = await wrapGuestbookRumor(list!, stream, new SecretKeySigner(owner.sk));
    await ingestPlaneRumors(community.idHex, await openWraps([wrap], [stream]), 'guestbook', { refounded: true });
    await candidatesOf({ from: newMember(), tags: toMe }, { community }, 'still here');
    await candidatesOf({}, { community }, 'on the way');
    expect(candidates.map(({ content }) => content)).toEqual(['on the way']);
  });

  test('do not mark a mention of everyone by an author without the permission', async () => {
    const [candidate] = await candidatesOf({}, {}, 'Dinner, @everyone!');
    expect([candidate?.content, candidate?.everyone]).toEqual(['Dinner, @everyone!', undefined]);
  });
});

test('a guestbook entry is stored and announced, although invalid copies arrive first', async () => {
  const scopes: string[] = [];
  releases.push(subscribeWireScopes((changed) => scopes.push(...changed)));
  const { communityIdHex } = general;
  const { group } = general.stream();
  // At a restricted address only a valid signature counts, and the event id doesn't cover it.
  const groups = [{ ...group, restricted: true as const }];
  const urls = relays.map(({ url }) => url);
  followStreams({
    channels: [],
    planes: [{ plane: 'guestbook', communityIdHex, relays: urls, groups, refounded: false }],
  });
  const signer: Signer = {
    getPublicKey: async () => me.pubkey,
    signEvent: async (template: EventTemplate) => finalizeEvent(template, me.sk),
  };
  const join = await wrapGuestbookRumor(buildJoinRumor(me.pubkey, NOW * 1000), group, signer);
  const broken = finalizeEvent({ kind: 1059, content: 'x', tags: [], created_at: NOW }, group.sk);
  relays[0].add(broken, { ...join, sig: 'ab'.repeat(64) });
  relays[1].add(join);
  await expect.poll(() => scopes).toContain(`t2gb:${communityIdHex}`);
  expect(await loadPlaneRumors(communityIdHex, 'guestbook')).toMatchObject([{ author: me.pubkey }]);
});

test('a join during the check for new keys counts afterwards, also after a restart', async () => {
  const urls = relays.map(({ url }) => url);
  const { community } = freshCommunity('Harbour', me.pubkey, urls as RelayUrl[]);
  const signer = new SecretKeySigner(me.sk);
  const tags = [['scope', ROOT_SCOPE_HEX]];
  const announcement = buildStreamRumor({ kind: REKEY_KIND, content: '', tags, pubkey: me.pubkey, ms: NOW * 1000 });
  relays[0].add(await wrapGuestbookRumor(announcement, nextKeyStreams(community)[0]!, signer));
  const guestbook = currentGuestbookStreamKey(community);
  const join = await wrapGuestbookRumor(buildJoinRumor(me.pubkey, NOW * 1000), guestbook, signer);
  // Older than what is requested again in any case.
  relays[0].add(finalizeEvent({ ...join, created_at: NOW - 200 }, guestbook.sk!));
  const open = () => {
    followStreams({ channels: [], planes: gatherWirePlanes([community]) });
    releases.push(watchForNewKeys(pool, [community]));
  };
  const joined = async () => (await loadPlaneRumors(community.idHex, 'guestbook')).map(({ author }) => author);
  open();
  await expect.poll(() => awaitsKeyCheck(community.idHex)).toBe(true);
  await sleep(500);
  expect(await joined()).toEqual([]);

  for (const release of releases.splice(1, 2)) release();
  releases.push(startCommunityWire(me.pubkey), startWire({ nostr: pool, eventStore: getEventStore() }));
  open();
  noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), steadyMs());
  await expect.poll(joined).toEqual([me.pubkey]);
});
