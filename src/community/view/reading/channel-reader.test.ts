import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { channelQueryKey } from '#src/community/sync/send/channel-rows.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { ChannelFixture } from '#src/community/sync/channel.fixture.ts';
import { clearChannelSyncContexts } from '#src/community/sync/history/channel-sync-topics.ts';
import { syncChannelRound } from '#src/community/sync/history/sync-channel-round.ts';
import { communityStore, toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { handOutRows } from '#src/community/sync/store/live-rows.ts';
import { queryChannelRumors } from '#src/community/sync/store/query-channel-rumors.ts';
import { resetCommunityStores } from '#src/community/sync/store/start-community-stores.ts';
import { ChannelReader } from './channel-reader.ts';

const NOW = nowSeconds();
const HOUR = 3_600;
const fixture = new ChannelFixture();
/** Oldest first, one per hour, except for 35 with the same timestamp. */
let messages: readonly NostrEvent[];
let relay: TestRelay;
let pool: RoutedRelayPool;
let queryClient: QueryClient;
let close: Release = () => {};

// Shared by the tests, because signing takes longer than everything else.
beforeAll(async () => {
  const ageOf = (index: number) => (index >= 100 && index < 135 ? 200 : 300 - index) * HOUR;
  const seals = Array.from({ length: 300 }, (_, index) => fixture.seal(`m${index}`, { at: NOW - ageOf(index) }));
  messages = (await Promise.all(seals)).map((seal) => fixture.wrap(seal));
});
beforeEach(async () => {
  relay = await startTestRelay({ maxEvents: 40 });
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  queryClient = new QueryClient();
});
afterEach(async () => {
  close();
  await pool.close();
  await relay.close();
  await runExitResets();
  resetCommunityStores();
  clearChannelSyncContexts();
  clearFoldCache();
  await wipeLocalDatabases();
});

const { community: founded } = freshCommunity('Harbour', fixture.member.pubkey, []);
const source = () => {
  const { communityIdHex } = fixture;
  const channel = fixture.channel() as unknown as CommunityChannel;
  return { pool, community: { ...founded, idHex: communityIdHex, relays: [relay.url] }, channel };
};

async function open(): Promise<ChannelReader> {
  const reader = new ChannelReader(queryClient, undefined, fixture.communityIdHex, fixture.idHex);
  reader.setSource(source());
  close = reader.open();
  await queryClient.fetchQuery({ queryKey: channelQueryKey(fixture.idHex), queryFn: () => reader.newest.read() });
  return reader;
}

const sync = (olderPages = 0) => {
  const { channel, community } = source();
  const options = { bridgePages: 20, olderPages, inBackground: false };
  return syncChannelRound({ nostr: pool, community, channel }, new AbortController().signal, options);
};

const store = async (from: number, to: number) => {
  const rows = await openChatBatch(messages.slice(from, to), fixture.channel());
  await ingestChannelMessages(fixture.communityIdHex, rows);
};

/** The visible messages, sorted by name. */
function shown({ loaded, pager }: ChannelReader): string[] {
  const { from = 0, to = Infinity } = pager.paging().span ?? {};
  const rows = (loaded.rows ?? []).filter(({ createdAt }) => createdAt >= from && createdAt <= to);
  return rows.map(({ content }) => content).sort((a, b) => Number(a.slice(1)) - Number(b.slice(1)));
}
const names = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `m${from + index}`);

const until = async (isDone: () => boolean, load: () => Promise<unknown>) => {
  for (let turns = 0; !isDone(); turns++) {
    if (turns === 50) throw new Error('It never ends');
    await load();
  }
};

test('loadOlder reaches the first message, past a crowded second and gaps on the device', async () => {
  relay.add(...messages);
  await sync();
  const reader = await open();
  expect(shown(reader).length).toBeLessThan(100);
  await until(() => !reader.pager.paging().hasMore, reader.pager.loadOlder);
  expect(shown(reader)).toEqual(names(0, 300));
});

test('reveal shows an old message among its neighbours, and loadNewer leads back to the present', async () => {
  relay.add(...messages);
  await sync(20);
  const reader = await open();
  expect(shown(reader)).toEqual(names(200, 300));
  const [old] = await queryChannelRumors(fixture.communityIdHex, fixture.idHex, [
    { until: NOW - 240 * HOUR, limit: 1 },
  ]);
  await reader.pager.reveal(old!);
  // Includes the messages after it, so that it can be centred.
  const last = 11 + shown(reader).length;
  expect(last).toBeGreaterThan(80);
  expect(shown(reader)).toEqual(names(11, last));
  expect(reader.pager.paging().hasNewer).toBe(true);

  await reader.pager.loadOlder();
  expect(shown(reader)).toEqual(names(0, last));
  await until(() => !reader.pager.paging().hasNewer, reader.pager.loadNewer);
  expect(shown(reader)).toEqual(names(0, 300));
});

test('messages received while the channel was closed are shown in order', async () => {
  await store(5, 20);
  const reader = await open();
  close();
  await store(20, 180);
  close = reader.open();
  reader.newest.refresh();
  await vi.waitFor(() => expect(shown(reader)).toEqual(names(5, 180)));
  // Older history that arrives now isn't loaded until the user scrolls there.
  await store(0, 5);
  await store(180, 300);
  await vi.waitFor(() => expect(shown(reader)).toEqual(names(5, 300)));
  expect(reader.loaded.rows).toHaveLength(295);
  await reader.pager.loadOlder();
  expect(shown(reader)).toEqual(names(0, 300));
});

test('a message that is being stored while older ones are loaded is shown among them', async () => {
  await store(0, 150);
  await store(151, 300);
  const reader = await open();
  const release = handOutRows(await openChatBatch(messages.slice(150, 151), fixture.channel()));
  await reader.pager.loadOlder();
  release();
  expect(shown(reader)).toContain('m150');
});

test('a received message keeps its row object when the store is read again', async () => {
  await store(0, 10);
  const reader = await open();
  await store(10, 12);
  await vi.waitFor(() => expect(shown(reader)).toEqual(names(0, 12)));
  const { rows: arrived = [] } = reader.loaded;
  const elsewhere = await fixture.row('m12', { at: NOW });
  await communityStore(fixture.communityIdHex).event(toUnsignedEvent(elsewhere));
  reader.newest.refresh();
  await vi.waitFor(() => expect(shown(reader)).toEqual(names(0, 13)));
  expect(arrived.filter((row) => !reader.loaded.rows?.includes(row))).toEqual([]);
});

test('rows far above a user who follows the newest messages are released, and can be loaded again', async () => {
  await store(0, 100);
  const reader = await open();
  const oldest = reader.loaded.rows?.[0];
  reader.setFocus([oldest!.rumorId]);
  await store(100, 250);
  await vi.waitFor(() => expect(shown(reader)).toEqual(names(0, 250)));

  reader.pager.noteFollowing(true);
  reader.newest.refresh();
  await vi.waitFor(() => expect(shown(reader)).toEqual(names(150, 250)));
  // A message that is open beside the list is kept.
  expect(reader.loaded.rows).toContain(oldest);

  // Loaded to fill the view, they stay. Otherwise, they would disappear and come back again and again.
  await until(() => !reader.pager.paging().hasMore, reader.pager.loadOlder);
  reader.newest.refresh();
  await store(250, 251);
  await vi.waitFor(() => expect(shown(reader)).toEqual(names(0, 251)));
  reader.newest.refresh();
  await sleep(1_000);
  expect(shown(reader)).toEqual(names(0, 251));
});

test('a backdated message leaves no gap above it', async () => {
  relay.add(...messages);
  await store(100, 101);
  await store(290, 300);
  const reader = await open();
  await until(() => !reader.pager.paging().hasMore, reader.pager.loadOlder);
  expect(shown(reader)).toEqual(names(0, 300));
});

test('history below many expired messages is found', async () => {
  const { communityIdHex } = fixture;
  await store(0, 1);
  const row = await fixture.row('gone', { at: NOW - 10, tags: [['expiration', String(NOW - 5)]] });
  const expired = Array.from({ length: 120 }, (_, index) => ({
    ...toUnsignedEvent(row),
    id: String(index).padStart(64, '0'),
  }));
  await Promise.all(expired.map((event) => communityStore(communityIdHex).event(event)));
  const reader = await open();
  expect([shown(reader), reader.pager.paging().hasMore]).toEqual([[], true]);
  expect(await reader.pager.loadOlder()).toBe(1);
  expect(shown(reader)).toEqual(['m0']);
});

test('history below seconds full of invalid messages is found', async () => {
  const foreign = await new ChannelFixture().seal('void');
  const junk = Array.from({ length: 80 }, (_, index) => fixture.wrap(foreign, { at: NOW - HOUR - (index % 2) }));
  relay.add(...junk, ...messages.slice(0, 20));
  const reader = await open();
  await until(() => !reader.pager.paging().hasMore, reader.pager.loadOlder);
  expect(shown(reader)).toEqual(names(0, 20));
});
