import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { startTestRelay } from '../../../test/network/relay.ts';
import { askMissing, requestToVanish } from './request-to-vanish.ts';

test('requestToVanish rejects if all write relays refuse, and otherwise returns the missing relays', async () => {
  const [home, other] = [await startTestRelay({ refuseEvents: 'blocked: no' }), await startTestRelay()];
  const relaySets = {
    poolReadRelays: [],
    preferredReadRelays: [],
    poolWriteRelays: [home.url],
    poolSearchRelays: [],
  };
  const pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  const secretKey = generateSecretKey();
  const pubkey = getPublicKey(secretKey) as Pubkey;
  const vanish = () =>
    requestToVanish(pool, { method: 'nsec', pubkey, signer: new SecretKeySigner(secretKey) }, [other.url]);

  await expect(vanish()).rejects.toThrow();
  expect(other.events).toEqual([]);
  home.script({ refuseEvents: undefined });
  other.script({ down: true });
  const request = await vanish();
  expect(request.event).toMatchObject({ kind: 62, content: '', tags: [['relay', 'ALL_RELAYS']] });
  expect(request.missing).toEqual([other.url]);
  other.script();
  expect(await askMissing(pool, request)).toEqual({ event: request.event, missing: [] });
  expect([home.events, other.events]).toEqual([[request.event], [request.event]]);
  await Promise.all([pool.close(), home.close(), other.close()]);
});
