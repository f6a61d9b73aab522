import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import type { CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { wireKeyForCommunity } from '#src/core/names/wire-scopes.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { deferFromWire, isWireDeferred, markWireFocused, wireDeferralsReady } from '#src/core/wire/wire-focus.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { type Reader, unreadFor } from '#src/community/view/read-marks/unread-in-channel.ts';
import { startTestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { writeDissolvedAt } from '../control/dissolution.ts';
import { loadScopeCursor } from '../history/scope-cursor-store.ts';
import { updateScopeCursor } from '../history/update-scope-cursor.ts';
import { withNewChannelKey } from '../rekey/with-new-root.ts';
import { DEFAULT_SPAM_POLICY } from '../rows/spam/spam-policy.ts';
import { communityStore } from '../store/community-store.ts';
import { startCommunityStores } from '../store/start-community-stores.ts';
import { gatherWireChannels } from './gather-wire-channels.ts';
import type { RoomMarks } from './types.ts';
import { hasUnreadInCommunity } from './unread-in-community.ts';
import { pullCommunityBackOnWire, warmupCommunityHistory } from './warmup-community-history.ts';
import { writeInChannel } from './write-in-channel.fixture.ts';

const NOW = Math.floor(Date.now() / 1000);
const me = newMember();
const other = newMember();

/** A community with private channels only, which are known without a control state. */
function newCommunity(channelCount = 1, relay = 'wss://relay.example' as RelayUrl): Community {
  const [id, root] = [randomKey32(), randomKey32()];
  return {
    id,
    idHex: bytesToHex(id) as CommunityId,
    owner: other.pubkey,
    ownerSalt: randomKey32(),
    root,
    rootEpoch: 0n,
    heldRoots: [{ epoch: 0n, key: root }],
    privateChannels: Array.from({ length: channelCount }, (_, index) => ({
      id: randomKey32(),
      key: randomKey32(),
      epoch: 1n,
      name: `channel ${index}`,
      priors: [],
    })),
    relays: [relay],
    name: 'Harbour',
  };
}

beforeEach(() => {
  startCommunityStores();
});
afterEach(async () => {
  await runExitResets();
});

describe('gatherWireChannels', () => {
  const marksOf = (reader: Partial<Reader> = {}): RoomMarks => ({
    notifies: () => false,
    unreadIn: unreadFor({
      viewer: me.pubkey,
      muted: new Set(),
      policy: DEFAULT_SPAM_POLICY,
      joinedAtMs: () => undefined,
      readUntil: () => 0,
      isMuted: () => false,
      isForum: () => false,
      ...reader,
    }),
  });
  const quiet = marksOf();
  const gather = async (community: Community, marks?: RoomMarks) => {
    const back: Community[] = [];
    const context = { self: me.pubkey, marks, onBack: (late: Community) => void back.push(late) };
    const channels = await gatherWireChannels([community], context);
    return {
      channels: channels.length,
      back: back.length,
      isDeferred: isWireDeferred(wireKeyForCommunity(community.idHex)),
    };
  };
  const withUnread = async () => {
    const community = newCommunity();
    const [channel] = buildCommunityChannelList(community);
    const tags = [
      ['channel', channel!.idHex],
      ['epoch', '1'],
    ];
    const unread = {
      id: bytesToHex(randomKey32()),
      pubkey: other.pubkey,
      kind: 9,
      content: 'new',
      tags,
      created_at: NOW,
    };
    await communityStore(community.idHex).event(unread);
    return community;
  };

  test.each<[string, RoomMarks | undefined, channels: number, isDeferred: boolean]>([
    ['defers a community with unread messages if it would not notify', quiet, 0, true],
    ['follows a community with unread messages if it would notify', { ...quiet, notifies: () => true }, 1, false],
    ['follows a community without unread messages', marksOf({ readUntil: () => NOW }), 1, false],
    ['follows a community with unread messages only in muted channels', marksOf({ isMuted: () => true }), 1, false],
    ['follows a community with unread replies only in a forum', marksOf({ isForum: () => true }), 1, false],
    [
      'follows a community with unread messages only by blocked authors',
      marksOf({ muted: new Set([other.pubkey]) }),
      1,
      false,
    ],
  ])('%s', async (_, marks, channels, isDeferred) =>
    expect(await gather(await withUnread(), marks)).toEqual({ channels, isDeferred, back: 0 }),
  );

  test('follows a community whose only unread message arrived late under an old key', async () => {
    const community = await withUnread();
    const [channel] = community.privateChannels;
    const renewed = withNewChannelKey(channel!, { epoch: 2n, key: randomKey32() }, NOW - 60);
    expect(await gather({ ...community, privateChannels: [renewed] }, quiet)).toMatchObject({ channels: 1 });
  });

  test('does not count messages by banned members or deleted by staff as unread', async () => {
    const community = await withUnread();
    const channels = buildCommunityChannelList(community);
    const owner = newMember().pubkey;
    const hasNews = (...banned: Pubkey[]) =>
      hasUnreadInCommunity(community, channels, controlStateWith({ ownerHex: owner, banned: new Set(banned) }), quiet);
    expect([await hasNews(), await hasNews(other.pubkey)]).toEqual([true, false]);
    const [message] = await communityStore(community.idHex).query([{ kinds: [9] }]);
    const deletion = { ...message!, id: bytesToHex(randomKey32()), pubkey: owner, kind: 5 };
    const tags = [['e', message!.id], ...message!.tags];
    await communityStore(community.idHex).event({ ...deletion, tags });
    expect(await hasNews()).toBe(false);
  });

  test('follows no paused or dissolved community', async () => {
    const [paused, dissolved] = [newCommunity(), newCommunity()];
    const signal = { content: { paused: true }, author: other.pubkey, at: NOW };
    const state = controlStateWith({ ownerHex: other.pubkey, signals: new Map([['pause', signal]]) });
    await writeFolded(foldStateKey(paused.idHex), state);
    await writeDissolvedAt(dissolved.idHex, NOW * 1000);
    expect(await gather(paused)).toEqual({ channels: 0, isDeferred: true, back: 0 });
    expect(await gather(dissolved)).toEqual({ channels: 0, isDeferred: false, back: 0 });
  });

  test('follows a deferred community again once it is opened, and reports that once', async () => {
    const community = await withUnread();
    expect(await gather(community, quiet)).toMatchObject({ channels: 0 });
    markWireFocused(wireKeyForCommunity(community.idHex));
    expect(await gather(community, quiet)).toEqual({ channels: 1, back: 1, isDeferred: false });
    expect(await gather(community, quiet)).toEqual({ channels: 1, back: 0, isDeferred: false });
  });

  test('follows a community again that an older build had deferred', async () => {
    const community = newCommunity();
    await wireDeferralsReady();
    deferFromWire(community.idHex);
    expect(await gather(community)).toEqual({ channels: 1, back: 1, isDeferred: false });
    expect(isWireDeferred(community.idHex)).toBe(false);
  });
});

async function openRelay() {
  const relay = await startTestRelay({ login: 'streams' });
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  const stop = pool.watch();
  onTestFinished(async () => {
    stop();
    await pool.close();
    await relay.close();
  });
  return { pool, relay };
}

test('warmupCommunityHistory stores the newest messages of all channels, also after a login', async () => {
  const { pool, relay } = await openRelay();
  const communities = [newCommunity(12, relay.url), newCommunity(1, 'ws://localhost:1' as RelayUrl)];
  const channels = buildCommunityChannelList(communities[0]!);
  relay.add(
    ...(await Promise.all(
      channels.flatMap((channel) => ['one', 'two'].map((text) => writeInChannel(channel, text, other))),
    )),
  );
  const progress: number[][] = [];
  const result = await warmupCommunityHistory(pool, communities, {
    onProgress: (...counts) => progress.push(counts),
  });
  expect(result).toEqual({ communities: 2, channels: 13, messages: 24 });
  expect([progress[0], progress.at(-1)]).toEqual([
    [0, 13],
    [13, 13],
  ]);
  expect(await communityStore(communities[0]!.idHex).count([{ kinds: [9] }])).toMatchObject({ count: 24 });
});

test('a flood under a former key displaces no newer messages of the channel', async () => {
  const { pool, relay } = await openRelay();
  const former = newCommunity(1, relay.url);
  const privateChannels = former.privateChannels.map((held) =>
    withNewChannelKey(held, { epoch: 2n, key: randomKey32() }, NOW - 600),
  );
  const community = { ...former, privateChannels };
  const junk = Array.from({ length: 60 }, () => writeInChannel(buildCommunityChannelList(former)[0]!, 'junk', other));
  const message = writeInChannel(buildCommunityChannelList(community)[0]!, 'hello', other, { at: NOW - 300 });
  relay.add(...(await Promise.all([...junk, message])));
  expect(await warmupCommunityHistory(pool, [community])).toMatchObject({ messages: 1 });
});

test('pullCommunityBackOnWire records the gap that the absence left in a channel', async () => {
  const { pool, relay } = await openRelay();
  const community = newCommunity(1, relay.url);
  const [channel] = buildCommunityChannelList(community);
  await updateScopeCursor(channel!.idHex, { streams: 'known', newest: NOW - 9_000, oldest: NOW - 9_999 });
  const missed = Array.from({ length: 20 }, (_, age) =>
    writeInChannel(channel!, `${age}`, other, { at: NOW - age * 60 }),
  );
  relay.script({ maxEvents: 10 });
  relay.add(...(await Promise.all(missed)));
  await pullCommunityBackOnWire(pool, community);
  expect(await loadScopeCursor(channel!.idHex)).toMatchObject({ bridge: { until: NOW - 9 * 60 } });
});
