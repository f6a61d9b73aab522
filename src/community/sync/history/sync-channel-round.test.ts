import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearStreamAuthState, registerStreamAuthKeys, streamAuthKeysFor } from '#src/core/relay/stream-auth.ts';
import {
  AWAITED_HISTORY_TOPIC,
  channelHistoryTopic,
  channelScope,
  channelSyncTopic,
  OLDER_HISTORY_TOPIC,
} from '#src/core/names/wire-scopes.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import {
  forceSyncTopic,
  getSyncTopicState,
  restartSyncTopic,
  startSync,
  wantSyncTopic,
} from '#src/core/sync/sync-scheduler.ts';
import { startWire } from '#src/core/wire/start-wire.ts';
import { advanceWireCursor, wireCursorsReady } from '#src/core/wire/wire-cursors.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { startTestRelay, type RelayScript, type TestRelay } from '../../../../test/network/relay.ts';
import { ChannelFixture, newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { wrapGuestbookRumor } from '../control/wrap-guestbook-rumor.ts';
import { communityStore } from '../store/community-store.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { resetCommunityStores } from '../store/start-community-stores.ts';
import { followStreams, startCommunityWire } from '../wire/start-community-wire.ts';
import type { WireChannelInput } from '../wire/types.ts';
import { setChannelHistoryContext, setChannelSyncContext } from './channel-contexts.ts';
import { clearChannelSyncContexts, startChannelSync } from './channel-sync-topics.ts';
import { loadScopeCursor } from './scope-cursor-store.ts';
import { resetScopeCursor, updateScopeCursor } from './update-scope-cursor.ts';
import { syncChannelRound } from './sync-channel-round.ts';
import type { ChannelSyncContext } from './types.ts';
import { resumeHistories } from './resume-histories.ts';
import { awaitHistories, noteHistory, takeTurn } from './unfinished-histories.ts';

const NOW = Math.floor(Date.now() / 1000);
const BACKGROUND = { bridgePages: 10, olderPages: 4, inBackground: true };
const VISIBLE = { bridgePages: 20, olderPages: 2, inBackground: false, passesFloods: true };

let relays: [TestRelay, TestRelay];
let pool: RoutedRelayPool;

const general = new ChannelFixture();
const { community: founded } = freshCommunity('Harbour', general.member.pubkey, []);
/** Signing is the slowest step, so the tests share these messages. */
let messages: readonly NostrEvent[];
beforeAll(async () => {
  messages = await Promise.all(Array.from({ length: 420 }, (_, index) => general.seal(`message ${index}`)));
});

beforeEach(async () => {
  await wipeLocalDatabases();
  clearFoldCache();
  resetCommunityStores();
  relays = [await startTestRelay(), await startTestRelay()];
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
});
afterEach(async () => {
  clearChannelSyncContexts();
  clearStreamAuthState();
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

/** `at` returns when each message was sent, in seconds, newest first. */
const sent = (from: number, to: number, at: (index: number) => number): NostrEvent[] =>
  messages.slice(from, to).map((message, index) => general.wrap(message, { at: at(index) }));

const contextOf = (epochs: readonly bigint[]) => ({
  nostr: pool,
  community: { ...founded, idHex: general.communityIdHex, relays: relays.map(({ url }) => url) },
  channel: general.channel(...epochs),
});

const sync = (options = BACKGROUND, epochs = [0n], signal = new AbortController().signal) =>
  syncChannelRound(contextOf(epochs), signal, options);

/** Like the background sync: one round after another while there is more. */
async function syncToTheEnd(epochs?: bigint[]): Promise<void> {
  for (let round = 0; round < 30; round++) {
    const { more, progressed } = await sync(BACKGROUND, epochs);
    if (!more || !progressed) return;
  }
  throw new Error('The history never ends');
}

const storedCount = async (): Promise<number> =>
  (await communityStore(general.communityIdHex).count([{ kinds: [9] }])).count;

describe('syncChannelRound reads a channel back to its first message', () => {
  const everyMinute = (index: number) => NOW - index * 60;
  test.each<[string, number, (index: number) => number, RelayScript]>([
    ['of several pages', 130, everyMinute, {}],
    ['with hundreds of messages in one second', 260, (index) => NOW - (index < 20 ? 5 : index < 240 ? 9 : 20), {}],
    ['in which each page ends within a second', 120, (index) => NOW - Math.floor(index / 7), {}],
    ['from relays that limit their answers', 70, everyMinute, { maxEvents: 8 }],
    ['although connections are cut', 110, everyMinute, { cutAfter: 70 }],
    ['from relays that require a login', 60, everyMinute, { login: 'streams' }],
  ])('%s', async (_, count, at, script) => {
    for (const relay of relays) relay.script(script);
    relays[0].add(...sent(0, count, at));
    await syncToTheEnd();
    expect(await storedCount()).toBe(count);
    expect(await loadScopeCursor(general.idHex)).toMatchObject({ exhausted: true, oldest: at(count - 1) });
  });
});

test('a relay that is down does not delay the other one, and its messages are read once it is back', async () => {
  const [dead, alive] = relays;
  dead.script({ down: true });
  alive.add(...sent(0, 110, (index) => NOW - 7200 - index * 60));
  await syncToTheEnd();
  expect(await storedCount()).toBe(110);

  dead.script();
  dead.add(...sent(110, 180, (index) => NOW - 7230 - index * 60));
  await syncToTheEnd();
  expect(await storedCount()).toBe(180);
});

test('an interrupted round and a long absence leave no gap', async () => {
  relays[0].add(...sent(0, 130, (index) => NOW - 100_000 - index * 60));
  const leaving = new AbortController();
  const round = sync(VISIBLE, [0n], leaving.signal);
  await expect.poll(storedCount).toBeGreaterThan(0);
  leaving.abort();
  await round;

  // The gap is wider than one round can bridge, and more messages arrive above it before it is closed.
  relays[0].add(...sent(130, 350, (index) => NOW - 50_000 - index * 60));
  await sync({ bridgePages: 1, olderPages: 1, inBackground: true });
  relays[0].add(...sent(350, 420, (index) => NOW - index * 60));
  await syncToTheEnd();
  expect(await storedCount()).toBe(420);
});

test('a device that has lost its messages reads them again', async () => {
  relays[0].add(...sent(0, 120, (index) => NOW - index * 60));
  await syncToTheEnd();
  await communityStore(general.communityIdHex).remove([{}]);
  clearChannelSyncContexts(); // like a newly loaded page
  await syncToTheEnd();
  expect(await storedCount()).toBe(120);
});

test('a key for older messages restarts the history', async () => {
  const earlier = general.wrap(await general.seal('earlier', { epoch: 1n }), { at: NOW - 9000, epoch: 1n });
  relays[0].add(...sent(0, 60, (index) => NOW - index * 60), earlier);
  await syncToTheEnd([0n]);
  expect(await storedCount()).toBe(60);
  await syncToTheEnd([0n, 1n]);
  expect(await storedCount()).toBe(61);
});

test('after a change of keys, a missing message is found behind hundreds of reactions', async () => {
  const write = async (ago: number) => general.wrap(await general.seal(`${ago} s ago`, { at: NOW - ago }));
  const [known, missing, latest] = [await write(9_000), await write(8_000), await write(10)];
  relays[0].add(known);
  await sync(VISIBLE);
  const reaction = await general.seal('👍', { kind: REACTION_KIND });
  const reactions = Array.from({ length: 300 }, (_, index) => general.wrap(reaction, { at: NOW - 7_000 + index * 20 }));
  relays[0].add(missing, ...reactions, latest);
  await sync(VISIBLE, [0n, 1n]);
  expect(await storedCount()).toBe(3);
});

describe('a replaced key', () => {
  const current = general.stream(1n);
  const syncWith = (retiredAt: number) => {
    const context = contextOf([]);
    const channel = { ...context.channel, streams: [current, { ...general.stream(), retiredAt }] };
    return syncChannelRound({ ...context, channel }, new AbortController().signal, BACKGROUND);
  };

  test('opens earlier messages, and logs in only while they are read', async () => {
    registerStreamAuthKeys([current.group]);
    for (const relay of relays) relay.script({ login: 'streams' });
    relays[0].add(general.wrap(await general.seal('in spring', { at: NOW - 900_000 })));
    await syncWith(NOW - 800_000);
    expect(await storedCount()).toBe(1);
    expect(streamAuthKeysFor(relays[0].url)).toEqual([current.group.pk]);
  });

  test('opens messages that arrive late, even after the history was read completely', async () => {
    const [first, late] = await Promise.all([9_000, 7_300].map((ago) => general.seal(`${ago}`, { at: NOW - ago })));
    relays[0].add(general.wrap(first!));
    expect(await syncWith(NOW - 7_200)).toMatchObject({ more: false });
    relays[0].add(general.wrap(late!, { at: NOW - 60 }));
    await syncWith(NOW - 7_200);
    expect(await storedCount()).toBe(2);
  });
});

/** A channel with one old message, below 700 wraps by somebody who was locked out. */
async function flooded(): Promise<ChannelSyncContext> {
  const { communityIdHex, member } = general;
  const context = contextOf([]);
  const root = { epoch: 1n, key: randomKey32(), refounder: member.pubkey };
  const community = withNewRoot(context.community, root, NOW - 100);
  const [list] = buildSnapshotRumors(member.pubkey, [member.pubkey], bytesToHex(randomKey32()), NOW * 1_000);
  const guestbook = currentGuestbookStreamKey(community);
  const listed = await wrapGuestbookRumor(list!, guestbook, new SecretKeySigner(member.sk));
  await ingestPlaneRumors(communityIdHex, [openStreamRumor(listed, guestbook)], 'guestbook');
  const stranger = newMember();
  // Half of it is void, because it is dated after the key's end.
  const junk = await Promise.all(
    Array.from({ length: 50 }, (_, at) => general.seal(`${at}`, { from: stranger, at: NOW + (at % 2) * 900 })),
  );
  const sentAt = (index: number) => NOW - 200 - Math.floor(index / 7);
  const flood = Array.from({ length: 700 }, (_, index) => general.wrap(junk[index % 50]!, { at: sentAt(index) }));
  relays[0].add(general.wrap(await general.seal('in spring', { at: NOW - 900_000 })), ...flood);

  const streams = [general.stream(1n), { ...general.stream(), retiredAt: NOW + 100 }];
  return { ...context, community, channel: { ...context.channel, streams } };
}
/** The old message, and all of the flood that isn't void. */
const FLOODED_COUNT = 26;

test('a round for the open channel finds members’ messages behind a removed member’s flood', async () => {
  await syncChannelRound(await flooded(), new AbortController().signal, VISIBLE);
  expect(await storedCount()).toBe(FLOODED_COUNT);
});

test('a round fails if all relays are down, but not if the channel is empty', async () => {
  for (const relay of relays) relay.script({ down: true });
  await expect(sync()).rejects.toThrow('channel backfill reached no relay');
  expect(await loadScopeCursor(general.idHex)).toMatchObject({ newest: 0, reopen: true });
  for (const relay of relays) relay.script();
  expect(await sync()).toMatchObject({ failed: false, more: true, progressed: false });
  expect(await loadScopeCursor(general.idHex)).not.toHaveProperty('reopen');
});

test('a tab that closes right after a round still notifies other tabs of new messages', async () => {
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  onTestFinished(() => void vi.unstubAllGlobals());
  relays[0].add(...sent(0, 5, (index) => NOW - index * 60));
  await sync();
  const announced: string[] = [];
  onTestFinished(subscribeWireScopes((scopes) => announced.push(...scopes)));
  page.dispatchEvent(new Event('pagehide'));
  expect(announced).toContain(channelScope(general.idHex));
});

describe('the background sync', () => {
  /** After each round the channel pauses, for longer on slower machines. */
  const PATIENT = { timeout: 90_000 };
  const releases: Release[] = [];
  afterEach(() => {
    for (const release of releases.splice(0)) release();
  });
  function startWith(...topics: readonly string[]): void {
    releases.push(
      startSync(),
      startChannelSync(),
      setChannelHistoryContext(general.idHex, contextOf([0n])),
      // The previous test has read the channel, so it would count as fresh.
      ...topics.map((topic) => wantSyncTopic(topic, 'prefetch', { force: true })),
    );
    markBootSettled();
  }

  test('reads a requested channel', async () => {
    relays[0].add(...sent(0, 80, (index) => NOW - index * 60));
    startWith(channelHistoryTopic(general.idHex));
    await expect.poll(storedCount).toBe(80);
  });

  test('reads the open channel again if it has received keys since the last round', async () => {
    const topic = channelSyncTopic(general.idHex);
    relays[0].add(...sent(0, 1, () => NOW), general.wrap(await general.seal('later', { epoch: 1n }), { epoch: 1n }));
    releases.push(setChannelSyncContext(general.idHex, contextOf([0n])));
    startWith(topic);
    await expect.poll(() => getSyncTopicState(topic).status).toBe('settled');
    releases.push(setChannelSyncContext(general.idHex, contextOf([0n, 1n])));
    forceSyncTopic(topic);
    await expect.poll(storedCount, { timeout: 10_000 }).toBe(2);
  });

  test('does not wait for a slow relay when the open channel receives keys', async () => {
    const topic = channelSyncTopic(general.idHex);
    relays[0].add(...sent(0, 1, () => NOW), general.wrap(await general.seal('later', { epoch: 1n }), { epoch: 1n }));
    relays[1].script({ silent: true });
    releases.push(setChannelSyncContext(general.idHex, contextOf([0n])));
    startWith(topic);
    await expect.poll(storedCount).toBe(1);
    releases.push(setChannelSyncContext(general.idHex, contextOf([0n, 1n])));
    restartSyncTopic(topic);
    await expect.poll(storedCount, { timeout: 4_000 }).toBe(2);
  });

  test('continues where the last visit ended', async () => {
    relays[0].add(...sent(0, 420, (index) => NOW - index * 60));
    await sync();
    expect(await storedCount()).toBeLessThan(420);
    await resumeHistories([general.idHex]);
    startWith(OLDER_HISTORY_TOPIC);
    await expect.poll(storedCount, PATIENT).toBe(420);
  });

  test('continues each incomplete channel in turn', async () => {
    const others = Array.from({ length: 60 }, (_, n) => n.toString(16).padStart(64, '0') as ChannelId);
    await resetScopeCursor(general.idHex, '');
    await updateScopeCursor(general.idHex, { newest: NOW, oldest: NOW, exhausted: true });
    await resumeHistories([general.idHex, ...others]);
    expect(Array.from(others, takeTurn)).toEqual(others);
    expect(takeTurn()).toBe(others[0]);
  });

  test('reads a long absence completely after the live subscription has skipped it', async () => {
    const { community, channel } = contextOf([0n]);
    const [stream] = channel.streams;
    const sixHours = (index: number) => NOW - index * 21_600;
    relays[0].add(...sent(0, 40, (index) => sixHours(index + 65)));
    await syncToTheEnd();
    await wireCursorsReady();
    const filter = { kinds: [STREAM_WRAP_KIND], authors: [stream!.group.pk] };
    for (const url of community.relays) advanceWireCursor(url, [filter], sixHours(65));
    relays[0].add(...sent(40, 105, sixHours));
    const followed = {
      relays: community.relays,
      communityIdHex: community.idHex,
      banned: new Set(),
      mentionEveryoneAuthors: new Set(),
      channel: { ...channel, current: stream },
    };
    releases.push(startCommunityWire(general.member.pubkey));
    followStreams({ channels: [followed as unknown as WireChannelInput], planes: [] });
    startWith(AWAITED_HISTORY_TOPIC);
    releases.push(startWire({ nostr: pool, eventStore: getEventStore() }));
    await expect.poll(storedCount).toBe(105);
    await expect.poll(() => loadScopeCursor(general.idHex)).not.toHaveProperty('bridge');
  });

  test('takes no long pauses while a caller waits', async () => {
    relays[0].add(...sent(0, 420, (index) => NOW - index * 60));
    releases.push(awaitHistories([general.idHex]));
    startWith(channelHistoryTopic(general.idHex), AWAITED_HISTORY_TOPIC);
    await expect.poll(storedCount, PATIENT).toBe(420);
  });

  test('continues through a flood that is longer than one round', async () => {
    releases.push(setChannelSyncContext(general.idHex, await flooded()));
    noteHistory(general.idHex, { goesOn: true, isBroken: true });
    startWith(AWAITED_HISTORY_TOPIC);
    await expect.poll(storedCount, PATIENT).toBe(FLOODED_COUNT);
  });
});
