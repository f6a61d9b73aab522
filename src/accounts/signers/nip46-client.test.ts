import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { startRemoteSigner, type RemoteSigner } from '../../../test/network/remote-signer.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { Nip46Client, type Nip46ClientOptions } from './nip46-client.ts';
import { Nip46Transport } from './nip46-transport.ts';
import { SecretKeySigner } from './secret-key-signer.ts';

const template = { kind: 1, content: 'hello', tags: [], created_at: 1_700_000_000 };
const peer = getPublicKey(generateSecretKey());

let relays: [TestRelay, TestRelay];
let signer: RemoteSigner;
let transport: Nip46Transport;

const connect = (options: Partial<Nip46ClientOptions> = {}) =>
  new Nip46Client({
    transport,
    bunkerPubkey: signer.signerPubkey,
    clientSigner: new SecretKeySigner(generateSecretKey()),
    ...options,
  });
const methodsSeen = () => signer.requests.map(({ method }) => method);

beforeEach(async () => {
  vi.stubGlobal('WebSocket', WebSocket);
  relays = [await startTestRelay(), await startTestRelay()];
  const urls = relays.map(({ url }) => url);
  signer = startRemoteSigner(urls);
  await signer.ready;
  transport = new Nip46Transport(urls);
});
afterEach(async () => {
  transport.close();
  await signer.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

test.each([
  ['refuses', { refuse: 'not today' }, 30_000, 'not today'],
  [
    'signs other words',
    { rewrite: 'bye' },
    30_000,
    'NIP-46 sign_event returned an event that is not the one requested',
  ],
  ['says nothing', { silent: true }, 300, 'NIP-46 sign_event timed out after 300ms'],
])('a signer that %s fails the signature', async (_, script, signTimeoutMs, message) => {
  signer.script(script);
  const client = connect({ attemptTimeoutMs: 100, signTimeoutMs });
  await expect(client.signEvent(template)).rejects.toThrow(message);
});

test('a slow signer is asked again under the same id, and may answer the old way', async () => {
  signer.script({ delayMs: 250, nip04Answers: true });
  const event = await connect({ attemptTimeoutMs: 100, signTimeoutMs: 5_000 }).signEvent(template);
  expect(event).toMatchObject({ ...template, pubkey: signer.pubkey });
  expect(new Set(signer.requests.map(({ id }) => id)).size).toBe(1);
});

test('what a person waits for overtakes the decryptions in the queue', async () => {
  const client = connect({ maxInFlight: 1 });
  const ciphertext = await client.nip44.encrypt(peer, 'text');
  const decryptions = [1, 2, 3].map(() => client.nip44.decrypt(peer, ciphertext));
  await Promise.all([client.signEvent(template), ...decryptions]);
  expect(methodsSeen()).toEqual(['nip44_encrypt', 'nip44_decrypt', 'sign_event', 'nip44_decrypt', 'nip44_decrypt']);
});

test('a request reaches a signer on the one relay that opens late', async () => {
  await signer.close();
  const [, late] = relays;
  signer = startRemoteSigner([late.url]);
  await signer.ready;
  let failures = 1;
  class LateSocket extends WebSocket {
    constructor(url: string) {
      if (url === late.url && failures-- > 0) throw new Error('not yet');
      super(url);
    }
  }
  vi.stubGlobal('WebSocket', LateSocket);
  // The other relay has taken it long before, and it is sent again only after half a minute.
  expect(await connect().getPublicKey()).toBe(signer.pubkey);
});

test('an unknown method is explained where a person asked for it', async () => {
  await expect(connect().signPsbt('00')).rejects.toThrow(
    "Your remote signer doesn't support sending Bitcoin. Update your signer, or log in with your secret key. (Method not found: sign_psbt)",
  );
});

test('a signature nobody approves is asked for at 0, 30, 90 and 210 s, and signed anew when the program wakes up', async () => {
  vi.useFakeTimers();
  try {
    const sent: { readonly id: string; readonly seconds: number }[] = [];
    const startMs = Date.now();
    let resume = () => {};
    const silentTransport = {
      req: async function* () {
        await new Promise(() => {});
        yield undefined as never;
      },
      event: async ({ id }: NostrEvent) => void sent.push({ id, seconds: Math.round((Date.now() - startMs) / 1_000) }),
      onOpen: () => () => {},
      onResume: (listener: () => void) => {
        resume = listener;
        return () => {};
      },
    };
    const client = connect({ transport: silentTransport as unknown as Nip46Transport });
    const failure = client.signEvent(template).catch((error: Error) => error.message);
    await vi.advanceTimersByTimeAsync(40_000);
    resume();
    await vi.advanceTimersByTimeAsync(260_000);
    expect(await failure).toBe('NIP-46 sign_event timed out after 300000ms');
    expect(sent.map(({ seconds }) => seconds)).toEqual([0, 30, 45, 90, 210]);
    const [first, second, afterResume, third] = sent.map(({ id }) => id);
    expect([second, third]).toEqual([first, afterResume]);
    expect(afterResume).not.toBe(first);
  } finally {
    vi.useRealTimers();
  }
});
