import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds, sleep, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { communityControlScope, communityGuestbookScope, communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { RelaySubscription, WireMemory } from '#src/core/wire/relay-subscription.ts';
import { routeWireEvents } from '#src/core/wire/router.ts';
import { advanceWireCursor } from '#src/core/wire/wire-cursors.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { REKEY_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { buildBanListEdition, buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community, OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { viewDeferredFold } from '../control/deferred-folds.ts';
import { foldAndRemember, loadStoredControl } from '../control/fold-control.ts';
import { openWraps } from '../control/planes/open-wraps.ts';
import { readControlPlane } from '../control/planes/read-planes.ts';
import { controlWriteKey, wrapControlEdition } from '../control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '../control/wrap-guestbook-rumor.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import { idOf, rowOf } from '../rows/chat-row.fixture.ts';
import { ingestChannelMessages } from '../store/ingest-channel-messages.ts';
import { subscribeChannelRumors } from '../store/live-rows.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import {
  awaitsKeyCheck,
  guestbookChecked,
  isCurrentRoot,
  keyCheckOf,
  noteKeyCheck,
  noteKeyNews,
  noteKeyWraps,
  watchForNewKeys,
} from './check-keys.ts';
import { gatherWirePlanes, nextKeyStreams } from './gather-wire-planes.ts';
import { followStreams, startCommunityWire } from './start-community-wire.ts';

const owner = newMember();
const signer = new SecretKeySigner(owner.sk);
let relay: TestRelay;
let pool: RoutedRelayPool;
let community: Community;
let shown: string[];

beforeEach(async () => {
  relay = await startTestRelay();
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  const founded = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  community = founded.community;
  shown = [];
  const stop = subscribeChannelRumors(bytesToHex(founded.generalChannelId) as ChannelId, (rows) =>
    shown.push(...rows.map(({ content }) => content)),
  );
  onTestFinished(async () => {
    stop();
    await runExitResets();
    await pool.close();
    await relay.close();
  });
  take = (...contents) => {
    const rows = contents.map((content, epoch) => {
      const row = { ...rowOf(content, 'puppet', { ms: nowMs() }), channelIdHex: bytesToHex(founded.generalChannelId) };
      return { ...row, epoch: BigInt(epoch), wrapId: idOf(`wrap of ${content}`), streamPk: owner.pubkey };
    });
    return ingestChannelMessages(community.idHex, rows as unknown as OpenedRumorRow[]);
  };
});
/** Each is written under the next key. */
let take: (...contents: readonly string[]) => Promise<boolean>;

const watch = (present: Community) => onTestFinished(watchForNewKeys(pool, [present]));

async function announceKeys(kind = REKEY_KIND, scope = ROOT_SCOPE_HEX, after = community): Promise<void> {
  const tags = [['scope', scope]];
  const rumor = buildStreamRumor({ kind, content: '', tags, pubkey: owner.pubkey, ms: nowMs() });
  relay.add(await wrapGuestbookRumor(rumor, nextKeyStreams(after)[0]!, signer));
}

async function storeMemberList(present: Community): Promise<void> {
  const [list] = buildSnapshotRumors(owner.pubkey, [owner.pubkey], 'ab'.repeat(32), nowMs());
  const stream = currentGuestbookStreamKey(present);
  const rows = await openWraps([await wrapGuestbookRumor(list!, stream, signer)], [stream]);
  await ingestPlaneRumors(community.idHex, rows, 'guestbook', { refounded: true });
}

async function storeBans(present: Community): Promise<void> {
  const fields = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() };
  const key = controlWriteKey(present);
  const wrap = await wrapControlEdition(buildBanListEdition(community.id, [], fields), key, signer);
  await ingestPlaneRumors(community.idHex, await openWraps([wrap], [key]), 'control', { refounded: true });
}

/** Enough time for a busy machine to do what it must not do. */
const aMoment = () => sleep(300);

test('messages are shown immediately if no new keys were announced', async () => {
  watch(community);
  await take('hello');
  expect(shown).toEqual(['hello']);
});

test('after an absence, messages wait for the new keys, their member list and their bans', async () => {
  await announceKeys();
  watch(community);
  const taken = take('from somebody locked out');
  await aMoment();
  const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const present = withNewRoot(community, root, nowSeconds());
  watch(present);
  await aMoment();
  expect(shown).toEqual([]);
  // Screens that still lack the list would show the message.
  const shownBefore: number[] = [];
  const onLists = (scopes: ReadonlySet<string>) =>
    scopes.has(communityGuestbookScope(community.idHex)) && shownBefore.push(shown.length);
  onTestFinished(subscribeWireScopes(onLists));
  await storeMemberList(present);
  await aMoment();
  expect(shown).toEqual([]);
  await storeBans(present);
  await taken;
  expect(shown).toEqual(['from somebody locked out']);
  expect(shownBefore[0]).toBe(0);
});

test('guestbook entries of a replaced root wait for the new member list, those of the new root do not', async () => {
  await announceKeys();
  watch(community);
  const taken: string[] = [];
  const takeFrom = (name: string, { pk }: StreamKey) =>
    guestbookChecked(community.idHex, [{ pubkey: pk }]).then(() => taken.push(name));
  const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const present = withNewRoot(community, root, nowSeconds());
  const isStillCurrent = isCurrentRoot(pool, community);
  const all = [
    takeFrom('former', currentGuestbookStreamKey(community)),
    takeFrom('present', currentGuestbookStreamKey(present)),
  ];
  await aMoment();
  expect(taken).toEqual([]);
  watch(present);
  expect(await isStillCurrent).toBe(false);
  await aMoment();
  expect(taken).toEqual(['present']);
  await storeMemberList(present);
  await storeBans(present);
  await Promise.all(all);
});

test.each([
  ['an announcement without keys', 1, REKEY_KIND],
  ['enough junk to hide an announcement', 20, 9],
])('%s holds messages back until the device has checked for new keys', async (_, count, kind) => {
  for (let written = 0; written < count; written++) await announceKeys(kind);
  watch(community);
  const taken = take('hello');
  await vi.waitFor(() => expect(awaitsKeyCheck(community.idHex)).toBe(true));
  expect(shown).toEqual([]);
  noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), steadyMs());
  await taken;
  expect(shown).toEqual(['hello']);
});

test('messages do not wait for keys of private channels that the account is not in', async () => {
  await announceKeys(REKEY_KIND, 'cd'.repeat(32));
  watch(community);
  await take('hello');
  expect(shown).toEqual(['hello']);
});

test.each<[string, (wrap: NostrEvent) => Promise<unknown>, isNew?: boolean]>([
  ['arrives live', (wrap) => routeWireEvents(getEventStore(), [wrap], { live: true })],
  ['a screen has read', () => readControlPlane(pool, community)],
  ['a new device has read', () => readControlPlane(pool, community), true],
])('a control entry that %s is shown after the check for new keys', async (_, bring, isNew) => {
  const write = async (name: string) => {
    const fields = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() };
    const edition = buildChannelEdition(randomKey32(), { name, private: false }, fields);
    const wrap = await wrapControlEdition(edition, controlWriteKey(community), signer);
    relay.add(wrap);
    return wrap;
  };
  if (!isNew) {
    await write('from the last visit');
    await readControlPlane(pool, community);
  }
  onTestFinished(startCommunityWire(owner.pubkey));
  followStreams({ channels: [], planes: gatherWirePlanes([community]) });
  await announceKeys();
  watch(community);
  await vi.waitFor(() => expect(awaitsKeyCheck(community.idHex)).toBe(true));
  let isShown = false;
  const scope = communityControlScope(community.idHex);
  onTestFinished(subscribeWireScopes((scopes) => void (isShown ||= scopes.has(scope))));
  await bring(await write('new'));
  await aMoment();
  expect(isShown).toBe(false);
  noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), steadyMs());
  await vi.waitFor(() => expect(isShown).toBe(true));
});

/** As if the device had been connected before. */
async function readBefore(): Promise<NostrFilter> {
  const filter = { kinds: [STREAM_WRAP_KIND], authors: nextKeyStreams(community).map(({ pk }) => pk) };
  advanceWireCursor(relay.url, [filter], nowSeconds() - 60);
  await storeBans(community);
  return filter;
}

/** Timers are fake from here on. `taken` resolves when the message is no longer held back. */
async function takeDuringCheck(junkCount = 0): Promise<{ readonly taken: Promise<unknown> }> {
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  await announceKeys();
  watch(community);
  if (junkCount > 0) noteKeyNews(community.idHex, junkCount, []);
  const taken = take('hello');
  await vi.waitFor(() => expect(awaitsKeyCheck(community.idHex)).toBe(true));
  return { taken };
}

test('messages wait until a slow check for new keys ends, however much junk arrives', async () => {
  const { taken } = await takeDuringCheck();
  await vi.advanceTimersByTimeAsync(20_000);
  const begunMs = steadyMs();
  await vi.advanceTimersByTimeAsync(10_000);
  noteKeyNews(community.idHex, 20, []);
  expect(shown).toEqual([]);
  noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), begunMs);
  await taken;
  expect(shown).toEqual(['hello']);
});

test.each([
  ['delays messages only briefly on a new device', false, ['hello']],
  ['delays messages for longer on a returning device', true, []],
])('a flood of announcements %s', async (_, isReturning, shownSoon) => {
  if (isReturning) await readBefore();
  const { taken } = await takeDuringCheck(1_000);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(shown).toEqual([]);
  await vi.advanceTimersByTimeAsync(11_000);
  expect(shown).toEqual(shownSoon);
  await vi.advanceTimersByTimeAsync(30_000);
  await taken;
  expect(shown).toEqual(['hello']);
});

test('a returning device waits until it has opened the events of another relay', async () => {
  const filter = await readBefore();
  watch(community);
  let finish = () => {};
  noteKeyWraps(community.idHex, new Promise<void>((resolve) => (finish = resolve)));
  const setup = { relay: relay.url, filters: [filter], nostr: pool, memory: new WireMemory() };
  const subscription = new RelaySubscription({ ...setup, route: async () => true });
  onTestFinished(() => subscription.stop());
  const taken = take('hello');
  await sleep(1_000);
  expect(shown).toEqual([]);
  finish();
  await taken;
  expect(shown).toEqual(['hello']);
});

test('a device that was offline during two changes of keys also finds the second one', async () => {
  await readBefore();
  watch(community);
  const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const present = withNewRoot(community, root, nowSeconds());
  await announceKeys(REKEY_KIND, ROOT_SCOPE_HEX, present);
  watch(present);
  await vi.waitFor(() => expect(awaitsKeyCheck(community.idHex)).toBe(true));
});

test('a relay that is down does not end the wait for a slow one', async () => {
  const dead = await startTestRelay({ down: true });
  onTestFinished(() => dead.close());
  await announceKeys();
  relay.script({ delayMs: 400 });
  watch({ ...community, relays: [dead.url, relay.url] });
  const taken = take('hello');
  await sleep(800);
  expect(shown).toEqual([]);
  noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), steadyMs());
  await taken;
  expect(shown).toEqual(['hello']);
});

test('messages under the current keys do not wait for the member list', async () => {
  const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  watch(withNewRoot(community, root, nowSeconds()));
  void take('under old keys', 'under new keys');
  await sleep(1_000);
  expect(shown).toEqual(['under new keys']);
});

test('messages under old keys are kept although the member lists could not be read at first', async () => {
  const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const present = withNewRoot(community, root, nowSeconds());
  watch(present);
  await keyCheckOf(community.idHex);
  const reading = vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(() => {
    throw new Error('the database is closed');
  });
  const taken = take('hello');
  await aMoment();
  reading.mockRestore();
  await storeMemberList(present);
  await storeBans(present);
  await taken;
  expect(shown).toEqual(['hello']);
});

test('messages under old keys wait until screens have the new bans', async () => {
  const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const present = withNewRoot(community, root, nowSeconds());
  onTestFinished(viewDeferredFold(foldStateKey(community.idHex)));
  watch(present);
  await storeMemberList(present);
  await storeBans(present);
  const taken = take('hello');
  await sleep(1_000);
  expect(shown).toEqual([]);
  const { rumors, snapshotIds } = await loadStoredControl(present);
  await foldAndRemember(present, rumors, snapshotIds);
  await taken;
  expect(shown).toEqual(['hello']);
});
