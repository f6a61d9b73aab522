// For tests: the device of a user who has just created a community on two relays.
import { WebSocket } from 'ws';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { freshCommunity } from '../channels/fresh-community.ts';

export interface OwnerDevice {
  readonly relays: readonly [TestRelay, TestRelay];
  readonly pool: RoutedRelayPool;
  readonly community: Community;
  readonly close: () => Promise<void>;
}

export async function openOwnerDevice(owner: Pubkey): Promise<OwnerDevice> {
  await wipeLocalDatabases();
  const relays = [await startTestRelay(), await startTestRelay()] as const;
  const urls = relays.map(({ url }) => url);
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  const close = async () => {
    await runExitResets();
    clearFoldCache();
    await pool.close();
    await Promise.all(relays.map((relay) => relay.close()));
  };
  return { relays, pool, community: freshCommunity('Harbour', owner, urls).community, close };
}
