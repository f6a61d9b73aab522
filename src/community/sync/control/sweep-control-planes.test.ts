import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { nowSeconds } from '#src/core/clock.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { controlQueryKey } from './control-rumors.ts';
import { sweepControlPlanes } from './sweep-control-planes.ts';
import { watchAddedStreamKeys } from './watch-added-stream-keys.ts';
import { controlWriteKey, wrapControlEdition } from './wrap-control-edition.ts';

const owner = newMember();
let relays: TestRelay[];
let pool: RoutedRelayPool;

beforeEach(async () => {
  relays = await Promise.all([startTestRelay(), startTestRelay()]);
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
});
afterEach(async () => {
  vi.useRealTimers();
  await runExitResets();
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

async function found(name: string): Promise<Community> {
  const urls = relays.map(({ url }) => url);
  const { community } = freshCommunity(name, owner.pubkey, urls);
  const metadata = { name: 'general', private: false };
  const edition = buildChannelEdition(randomKey32(), metadata, {
    version: 1,
    actorPubkey: owner.pubkey,
    createdAtSecs: nowSeconds(),
  });
  relays[0]!.add(await wrapControlEdition(edition, controlWriteKey(community), new SecretKeySigner(owner.sk)));
  return community;
}

test('sweepControlPlanes reads the open community first, and invalidates queries for new entries', async () => {
  const [other, focused] = [await found('Other'), await found('Focused')];
  const queryClient = new QueryClient();
  const key = [...controlQueryKey(other.idHex), '0'];
  queryClient.setQueryData(key, []);
  const sweep = () => sweepControlPlanes(pool, queryClient, [other, focused], focused.idHex);
  expect(await sweep()).toEqual({ control: new Set([focused.idHex, other.idHex]), guestbook: new Set() });
  expect(queryClient.getQueryState(key)?.isInvalidated).toBe(true);
  for (const { received } of relays) {
    const requests = received.filter(([type]) => type === 'REQ').map((frame) => JSON.stringify(frame));
    const firstFor = (community: Community) =>
      requests.findIndex((request) => request.includes(currentControlStreamKey(community).pk));
    expect(firstFor(focused)).toBeLessThan(firstFor(other));
  }
  expect((await sweep()).control.size).toBe(0);
});

test('sweepControlPlanes reads every community on relays that accept ten filters at most', async () => {
  const communities = await Promise.all(Array.from({ length: 11 }, (_, at) => found(`Harbour ${at}`)));
  relays[0]!.script({ closeRequests: ({ length }) => (length > 10 ? 'invalid: too many filters' : undefined) });
  const { control } = await sweepControlPlanes(pool, new QueryClient(), communities);
  expect(control).toEqual(new Set(communities.map(({ idHex }) => idHex)));
});

test('new stream keys trigger one more sweep, a minute after the last one', () => {
  vi.useFakeTimers();
  const rerun = vi.fn<() => void>();
  const release = watchAddedStreamKeys(rerun);
  const addKey = () => registerStreamAuthKeys([{ pk: newMember().pubkey }]);
  vi.advanceTimersByTime(5_000);
  addKey();
  vi.advanceTimersByTime(10_000);
  addKey();
  vi.advanceTimersByTime(44_999);
  expect(rerun).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(rerun).toHaveBeenCalledOnce();
  release();
});
