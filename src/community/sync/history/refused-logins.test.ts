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
import type { ChannelRoundOptions, ChannelSyncContext } from './types.ts';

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

const sync = (options: ChannelRoundOptions, channel: ChannelSyncContext['channel'] = general.channel(0n)) => {
  const { community } = freshCommunity('Harbour', general.member.pubkey, []);
  const context = {
    nostr: pool,
    community: { ...community, idHex: general.communityIdHex, relays: [relay.url] },
    channel,
  };
  return syncChannelRound(context, new AbortController().signal, options);
};
const beginVisit = async () => {
  clearStreamAuthState();
  await pool.close();
  pool = openPool();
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
  relay.script();
  await beginVisit();
  await sync(BACKGROUND);
  await expect.poll(storedCount).toBe(120);
});

test('a channel whose relay refused the login is shown as empty, but not recorded as read', async () => {
  relay.script({ refuseLogins: 'restricted: members only' });
  expect(await sync(VISIBLE)).toMatchObject({ failed: false });
  expect(await cursor()).toMatchObject({ newest: 0, exhausted: false });
});

test('a relay that refuses the login of a former key is only read from the beginning again once it accepts it', async () => {
  const retiredAt = NOW - 4 * 86_400;
  const channel = { ...general.channel(), streams: [{ ...general.stream(0n), retiredAt }, general.stream(1n)] };
  const send = async (count: number, latest: number, epoch: bigint) => {
    const messages = await Promise.all(
      Array.from({ length: count }, (_, index) => general.seal(`${index}`, { epoch })),
    );
    relay.add(...messages.map((message, index) => general.wrap(message, { at: latest - 60 * index, epoch })));
  };
  const former = general.stream(0n).group.pk;
  relay.script({ refuseLogins: ({ pubkey }) => (pubkey === former ? 'restricted: unknown key' : undefined) });
  // Long answers show that short ones are complete.
  await send(60, NOW, 2n);
  await sync(BACKGROUND, general.channel(2n));
  await send(10, retiredAt, 0n);
  await send(10, NOW, 1n);
  const visit = async () => {
    await beginVisit();
    await sync(BACKGROUND, channel);
  };
  await visit();
  expect(await storedCount()).toBe(70);
  const { length } = relay.received;
  await visit();
  const filters = relay.received.slice(length).flatMap(([type, , ...rest]) => (type === 'REQ' ? rest : []));
  const isFromTop = ({ authors, since }: NostrFilter) => authors !== undefined && since === undefined;
  expect((filters as NostrFilter[]).filter(isFromTop)).toEqual([]);
  relay.script();
  await visit();
  expect(await storedCount()).toBe(80);
});
