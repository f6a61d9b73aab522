import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket as NodeSocket } from 'ws';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { buildPresenceRumor, parsePresence, type PresenceState, presenceStreamKey } from './presence-message.ts';
import { presenceLooksLive, presenceStates, subscribePresenceStates } from './presence-states.ts';
import { startPresenceBeacon } from './start-presence-beacon.ts';

const [me, friend, stranger] = [newMember(), newMember(), newMember()];

let relay: TestRelay;
let pool: RoutedRelayPool;
let community: Community;
let stop: () => void;
beforeEach(async () => {
  relay = await startTestRelay();
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new NodeSocket(url)) as OpenSocket);
  community = freshCommunity('Harbour', me.pubkey, [relay.url]).community;
  const members = new Set<Pubkey>([me.pubkey, friend.pubkey]);
  const user = { method: 'nsec', pubkey: me.pubkey, signer: new SecretKeySigner(me.sk) } as const;
  stop = startPresenceBeacon({ pool, user, community, isMember: (pubkey) => members.has(pubkey) });
});
afterEach(async () => {
  stop();
  await pool.close();
  await relay.close();
});

/** The states announced by this page, in order. */
const announced = () =>
  relay.received
    .flatMap(([type, event]) => (type === 'EVENT' ? [event as Parameters<typeof openStreamRumor>[0]] : []))
    .map((wrap) => parsePresence(openStreamRumor(wrap, presenceStreamKey(community)), community.idHex)?.state);

async function say({ pubkey, sk }: FixtureMember, state: PresenceState, atMs = nowMs()): Promise<void> {
  const stream = presenceStreamKey(community);
  const rumor = buildPresenceRumor(community.idHex, { session: pubkey.slice(0, 36), state }, pubkey, atMs);
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, new SecretKeySigner(sk));
  relay.add(await wrapStreamSeal(seal, stream, nowSeconds(), { ephemeral: true }));
}

test('members see each other’s presence, but not that of strangers', async () => {
  await vi.waitFor(() => expect([...presenceStates()]).toEqual([[me.pubkey, 'online']]));
  // Relays don't store presence, so the others have to subscribe first.
  await vi.waitFor(() => expect(relay.received.map(([type]) => type)).toContain('REQ'));
  await say(stranger, 'online');
  await say(friend, 'online', nowMs() - 360_000);
  await say(friend, 'away');
  await vi.waitFor(() => expect(presenceStates().get(friend.pubkey)).toBe('away'));
  expect(presenceStates().has(stranger.pubkey)).toBe(false);
  await say(friend, 'offline', nowMs() + 1);
  await vi.waitFor(() => expect(presenceStates().has(friend.pubkey)).toBe(false));
  expect(presenceLooksLive(community.idHex, me.pubkey)).toBe(false);
  expect(presenceLooksLive(community.idHex, me.pubkey, performance.now() + 36_000)).toBe(true);
});

test('many presence signals notify subscribers only a few times per second', async () => {
  await vi.waitFor(() => expect(relay.received.map(([type]) => type)).toContain('REQ'));
  const onChange = vi.fn<() => void>();
  const release = subscribePresenceStates(onChange);
  const startMs = performance.now();
  for (let at = 0; at < 50; at++) await say(friend, at % 2 ? 'away' : 'online', nowMs() + at);
  await say(friend, 'offline', nowMs() + 60);
  await say(friend, 'online', nowMs() + 70);
  await vi.waitFor(() => expect(presenceStates().get(friend.pubkey)).toBe('online'));
  expect(onChange.mock.calls.length).toBeLessThan(3 + (performance.now() - startMs) / 400);
  release();
});

test('a hidden page announces “away”, and a closed page “offline”', async () => {
  await vi.waitFor(() => expect(announced()).toEqual(['online']));
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitFor(() => expect(announced()).toEqual(['online', 'away']));
  await vi.waitFor(() => expect(presenceStates().get(me.pubkey)).toBe('away'));
  dispatchEvent(new Event('pagehide'));
  await vi.waitFor(() => expect(announced()).toEqual(['online', 'away', 'offline']));
  vi.restoreAllMocks();
  stop();
  expect(presenceStates().size).toBe(0);
});
