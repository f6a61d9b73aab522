import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { steadyMs } from '#src/core/clock.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { startTestRelay } from '../../../../test/network/relay.ts';
import { waitForStreamAuth } from './wait-for-stream-auth.ts';

function newStream() {
  const sk = randomKey32();
  return { pk: publicKeyOf(sk), sk };
}

test('waitForStreamAuth does not wait for a relay that is down', async () => {
  const relay = await startTestRelay();
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  onTestFinished(async () => {
    await pool.close();
    await relay.close();
  });
  relay.script({ login: 'streams' });
  await pool.relay(relay.url).query([{ kinds: [1059], authors: [newStream().pk] }]);
  relay.script({ down: true });
  const stream = newStream();
  registerStreamAuthKeys([stream], [relay.url]);
  const startMs = steadyMs();
  await waitForStreamAuth(relay.url, () => [stream]);
  expect(steadyMs() - startMs).toBeLessThan(1_000);
});
