import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { startTestRelay, type RelayScript, type TestRelay } from '../../../../test/network/relay.ts';
import {
  clearPendingGuestbookJoin,
  getPendingGuestbookJoin,
  isGuestbookJoinInFlight,
  savePendingGuestbookJoin,
} from './pending-guestbook-joins.ts';
import { publishGuestbookJoin } from './publish-guestbook-join.ts';

const { pubkey: viewer, sk } = newMember();
const signer = new SecretKeySigner(sk);

let relay: TestRelay;
let pool: RoutedRelayPool;
let community: Community;

beforeEach(async () => {
  await wipeLocalDatabases();
  relay = await startTestRelay();
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  community = freshCommunity('Harbour', newMember().pubkey, [relay.url]).community;
  clearPendingGuestbookJoin(viewer, community.idHex);
  savePendingGuestbookJoin({ viewer, communityIdHex: community.idHex, ms: 1_234_567 });
});
afterEach(async () => {
  await runExitResets();
  await pool.close();
  await relay.close();
});

const publish = (to = community) => publishGuestbookJoin(pool, to, signer, viewer);
const pending = () => getPendingGuestbookJoin(viewer, community.idHex);

test.each<[string, RelayScript]>([
  ['accepts it', {}],
  ['rejects it as a duplicate', { refuseEvents: 'duplicate: seen' }],
])('a join is complete if a relay %s', async (_, script) => {
  relay.script(script);
  expect(await publish()).toBe(true);
  expect(pending()).toBeUndefined();
});

test('a failed join is retried with growing delays up to an hour, without a limit', async () => {
  relay.script({ refuseEvents: 'blocked: no' });
  const waits: number[] = [];
  for (let failure = 1; failure <= 7; failure++) {
    const startMs = Date.now();
    expect(await publish()).toBe(false);
    waits.push(Math.round((pending()!.nextAttemptAt - startMs) / 60_000));
  }
  expect(waits).toEqual([1, 5, 15, 30, 60, 60, 60]);
  expect(pending()).toMatchObject({ failures: 7, lastError: 'no relay accepted the join' });

  // The user joins again: the same join is due immediately, another one starts over.
  savePendingGuestbookJoin({ viewer, communityIdHex: community.idHex, ms: 1_234_567 });
  expect(pending()).toMatchObject({ failures: 7, nextAttemptAt: 0 });
  savePendingGuestbookJoin({ viewer, communityIdHex: community.idHex, ms: 2_000_000 });
  expect(pending()).toEqual({ viewer, communityIdHex: community.idHex, ms: 2_000_000, failures: 0, nextAttemptAt: 0 });
});

test('a pending join is published under the community’s new root with its original date', async () => {
  relay.script({ refuseEvents: 'blocked: no' });
  await publish();
  relay.script();
  const root = randomKey32();
  const refounded = { ...community, root, rootEpoch: 1n, heldRoots: [{ epoch: 1n, key: root }] };
  expect(await publish(refounded)).toBe(true);
  const [wrap] = relay.events;
  expect(openStreamRumor(wrap!, currentGuestbookStreamKey(refounded))).toMatchObject({ author: viewer, ms: 1_234_567 });
});

test('a join is not published if the user leaves while the signer is busy', async () => {
  const slow = vi.spyOn(signer, 'signEvent').mockImplementation(async (template) => {
    expect(isGuestbookJoinInFlight(viewer, community.idHex)).toBe(true);
    expect(await publish()).toBe(false); // Only one attempt at a time.
    clearPendingGuestbookJoin(viewer, community.idHex);
    slow.mockRestore();
    return signer.signEvent(template);
  });
  expect(await publish()).toBe(false);
  expect([relay.events, isGuestbookJoinInFlight(viewer, community.idHex)]).toEqual([[], false]);
});
