import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearStreamAuthState } from '#src/core/relay/stream-auth.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { ChannelFixture } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { communityStore } from '../store/community-store.ts';
import { clearChannelSyncContexts } from './channel-sync-topics.ts';
import { loadScopeCursor } from './scope-cursor-store.ts';
import { syncChannelRound } from './sync-channel-round.ts';
import type { ChannelRoundOptions } from './types.ts';

const NOW = Math.floor(Date.now() / 1000);
const BACKGROUND = { bridgePages: 10, olderPages: 4, inBackground: true };
const VISIBLE = { bridgePages: 20, olderPages: 0, inBackground: false, passesFloods: true };

const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
const openPool = () => new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
let relay: TestRelay;
let pool: RoutedRelayPool;
let general: ChannelFixture;
beforeEach(async () => {
  relay = await startTestRelay({ login: 'streams' });
  pool = openPool();
  general = new ChannelFixture();
});
afterEach(async () => {
  clearChannelSyncContexts();
  clearStreamAuthState();
  await pool.close();
  await relay.close();
});

const sync = (options: ChannelRoundOptions, channel = general.channel(0n)) => {
  const { community } = freshCommunity('Harbour', general.member.pubkey, []);
  const context = {
    nostr: pool,
    community: { ...community, idHex: general.communityIdHex, relays: [relay.url] },
    channel,
  };
  return syncChannelRound(context, new AbortController().signal, options);
};
const storedCount = async () => (await communityStore(general.communityIdHex).count([{ kinds: [9] }])).count;
const cursor = () => loadScopeCursor(`${general.idHex}|${relay.url}`);

test('a refused login is not mistaken for the first message of the channel', async () => {
  const messages = await Promise.all(Array.from({ length: 120 }, (_, index) => general.seal(`message ${index}`)));
  relay.add(...messages.map((message, index) => general.wrap(message, { at: NOW - 60 * index })));
  await sync(VISIBLE);
  expect(await storedCount()).toBe(50);
  relay.script({ refuseLogins: 'error: busy' });
  relay.cut();
  await sync(BACKGROUND).catch(() => {}); // The relay doesn't say anything conclusive.
  expect(await cursor()).toMatchObject({ exhausted: false });
  // The next visit.
  clearStreamAuthState();
  await pool.close();
  relay.script();
  pool = openPool();
  await sync(BACKGROUND);
  await expect.poll(storedCount).toBe(120);
});

test('a channel whose relay refused the login is shown as empty, but not recorded as read', async () => {
  relay.script({ refuseLogins: 'restricted: members only' });
  expect(await sync(VISIBLE)).toMatchObject({ failed: false });
  expect(await cursor()).toMatchObject({ newest: 0, exhausted: false });
});

test('a relay that refuses one of several keys is only read from the start again once it accepts that key', async () => {
  const channel = general.channel(1n, 0n);
  for (const [index, epoch] of [0n, 1n, 1n, 1n].entries()) {
    relay.add(general.wrap(await general.seal(`${index}`, { epoch }), { epoch, at: NOW - 1_000 + index }));
  }
  const visit = async () => {
    clearStreamAuthState();
    await pool.close();
    pool = openPool();
    const before = relay.received.length;
    await sync(BACKGROUND, channel);
    const filters = relay.received
      .slice(before)
      .flatMap(([type, , ...rest]) => (type === 'REQ' ? (rest as NostrFilter[]) : []));
    return filters.some(({ authors, since }) => authors && since === undefined);
  };
  const refused = general.stream(0n).group.pk;
  relay.script({ refuseLogins: ({ pubkey }) => (pubkey === refused ? 'restricted: unknown' : undefined) });
  const isReadAgain = [await visit(), await visit(), await visit()];
  expect([isReadAgain, await storedCount()]).toEqual([[true, false, false], 3]);
  relay.script({ refuseLogins: undefined });
  expect([await visit(), await storedCount()]).toEqual([true, 4]);
});
