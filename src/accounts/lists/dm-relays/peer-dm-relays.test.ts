import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { edition, pubkey, startAccountNetwork, type AccountNetwork } from '../own/account-device.fixture.ts';
import { fetchPeerDmRelays } from './peer-dm-relays.ts';

/** A local relay on this port counts as a public one, as in a build for the local network. */
const OWN_PORT = await vi.hoisted(async () => {
  const { createServer } = await import('node:net');
  const server = createServer().listen(0);
  const { port } = server.address() as { port: number };
  server.close();
  Object.assign(globalThis, { ENV: { LOCAL_HOSTS: `localhost:${port}` } });
  return port;
});

/** The account that writes the messages. `pubkey` is the recipient. */
const secretKey = generateSecretKey();
const me = getPublicKey(secretKey) as Pubkey;

let network: AccountNetwork;
let peersRelay: TestRelay;
beforeEach(async () => {
  network = await startAccountNetwork();
  // No test here runs into a time-out, and logins take longer than the network's short ones.
  vi.restoreAllMocks();
  peersRelay = await startTestRelay({ port: OWN_PORT });
});
afterEach(async () => {
  await peersRelay.close();
  await network.close();
});

test.each([
  ['somebody to whom the account writes, also on their own relays', true, ['wss://new.example']],
  ['anybody else, only on the relays of the account', false, ['wss://old.example']],
])('the relays for private messages are looked up for %s', async (_, followPeerRelays, expected) => {
  const listOf = (created_at: number, url: string) => edition({ kind: 10_050, created_at, tags: [['relay', url]] });
  const { url: privateHost } = network.relays[1];
  network.relays[0].add(
    listOf(1_000, 'old.example'),
    edition({
      kind: 10_002,
      tags: [
        ['r', peersRelay.url],
        ['r', privateHost],
        ['r', 'wss://in.example', 'read'],
      ],
    }),
  );
  peersRelay.add(listOf(2_000, 'new.example'));
  const { nostr } = await network.openDevice();
  const lookup = fetchPeerDmRelays(nostr, pubkey, [network.relays[0].url], undefined, { followPeerRelays });
  expect(await lookup).toEqual(expected);
  expect(peersRelay.received.length > 0).toBe(followPeerRelays);
  expect(network.relays[1].received).toEqual([]);
});

test('fetchPeerDmRelays returns an empty list only if all relays answer', async () => {
  const [first, second] = network.relays;
  const { nostr } = await network.openDevice();
  const lookup = () =>
    fetchPeerDmRelays(nostr, pubkey, [first.url, second.url], undefined, { followPeerRelays: false });
  expect(await lookup()).toEqual([]);
  second.script({ closeRequests: 'error: restarting' });
  expect(await lookup()).toBeUndefined();
  second.script();
  expect(await lookup()).toEqual([]);
});

test('of all relays in a recipient’s list, messages only go to five, and never into private networks', async () => {
  const [home] = network.relays;
  const urls = Array.from({ length: 400 }, (_, at) => `wss://${at}.example`);
  home.add(edition({ kind: 10_050, tags: ['ws://192.168.0.1', ...urls].map((url) => ['relay', url]) }));
  const { nostr } = await network.openDevice();
  const lookup = fetchPeerDmRelays(nostr, pubkey, [home.url], undefined, { followPeerRelays: true });
  expect(await lookup).toEqual(urls.slice(0, 5));
});

test.each<[string, RelayScript, readonly string[]]>([
  ['answers guests', { login: 'streams' }, []],
  ['refuses guests', { login: 'everyone', refuseLogins: (login) => (login.pubkey === me ? undefined : 'no') }, [me]],
])('the account does not log in to the relays of a recipient, unless a relay %s', async (_, script, logins) => {
  const [home] = network.relays;
  home.add(edition({ kind: 10_002, tags: [['r', peersRelay.url]] }));
  peersRelay.add(edition({ kind: 10_050, tags: [['relay', 'inbox.example']] }));
  peersRelay.script(script);
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const account = { pubkey: me, signer: new SecretKeySigner(secretKey), isLocalKey: true };
  const pool = new RoutedRelayPool({ relaySets, account }, ((url) => new WebSocket(url)) as OpenSocket);
  onTestFinished(() => pool.close());
  const lookup = fetchPeerDmRelays(pool, pubkey, [home.url], undefined, { followPeerRelays: true });
  expect(await lookup).toEqual(['wss://inbox.example']);
  const known = peersRelay.received.flatMap(([type, event]) => (type === 'AUTH' ? (event as NostrEvent).pubkey : []));
  expect(known.filter((login) => login === me)).toEqual(logins);
});
