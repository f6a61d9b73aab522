import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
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
    accountPubkey: signer.pubkey,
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
  ['signs other content', { rewrite: 'bye' }, 30_000, 'Your signer signed something else'],
  ['does not answer', { silent: true }, 300, 'Signer timed out'],
])('signEvent rejects if the remote signer %s', async (_, script, signTimeoutMs, message) => {
  signer.script(script);
  const client = connect({ attemptTimeoutMs: 100, signTimeoutMs });
  await expect(client.signEvent(template)).rejects.toThrow(message);
});

test('a silent signer is reported as a signer time-out even if the relays confirm no event', async () => {
  signer.script({ silent: true });
  for (const relay of relays) relay.script({ takesSilently: ({ kind }) => kind === 24_133 });
  const client = connect({ attemptTimeoutMs: 100, signTimeoutMs: 500 });
  await expect(client.signEvent(template)).rejects.toThrow('Signer timed out');
});

test('a slow signer is asked again with the same request id, and may answer in the old encryption', async () => {
  signer.script({ delayMs: 250, nip04Answers: true });
  const event = await connect({ attemptTimeoutMs: 100, signTimeoutMs: 5_000 }).signEvent(template);
  expect(event).toMatchObject({ ...template, pubkey: signer.pubkey });
  expect(new Set(signer.requests.map(({ id }) => id)).size).toBe(1);
});

test('a signature request overtakes queued decryptions', async () => {
  const client = connect({ maxInFlight: 1 });
  const ciphertext = await client.nip44.encrypt(peer, 'text');
  const decryptions = [1, 2, 3].map(() => client.nip44.decrypt(peer, ciphertext));
  await Promise.all([client.signEvent(template), ...decryptions]);
  expect(methodsSeen()).toEqual(['nip44_encrypt', 'nip44_decrypt', 'sign_event', 'nip44_decrypt', 'nip44_decrypt']);
});

test('a request reaches the signer through a relay whose connection opens late', async () => {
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
  // The other relay accepted the request long before, and it would only be sent again after half a minute.
  expect(await connect().getPublicKey()).toBe(signer.pubkey);
});

test.each([
  ['to encrypt', 70_000],
  ['for the relays', 50_000],
])('signEvent rejects immediately if the request is too long %s', async (_, length) => {
  for (const relay of relays) {
    relay.script({ refuseEvents: (event) => (event.content.length > 60_000 ? 'no, thanks' : undefined) });
  }
  const long = { ...template, content: 'x'.repeat(length) };
  await expect(connect().signEvent(long)).rejects.toThrow('This is too large for your remote signer');
});

test('a text whose encrypted form would be too long for the signer’s relays fails at once', async () => {
  for (const relay of relays) {
    relay.script({ refuseEvents: (event) => (event.content.length > 65_000 ? 'no, thanks' : undefined) });
  }
  const client = connect();
  await client.nip44.encrypt(peer, 'x'.repeat(28_000));
  await expect(client.nip44.encrypt(peer, 'x'.repeat(29_000))).rejects.toThrow('too large for your remote signer');
});

test('signEvent rejects a long request within 30 s if the relays only close the connection', async () => {
  const content = 'x'.repeat(50_000);
  for (const relay of relays) {
    const cut = (event: NostrEvent) => (event.content.length > 60_000 ? (relay.cut(), 'gone') : undefined);
    relay.script({ refuseEvents: cut });
  }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const clock = setInterval(() => vi.advanceTimersByTime(100), 10);
  try {
    const startMs = performance.now();
    await expect(connect().signEvent({ ...template, content })).rejects.toThrow('too large for your remote signer');
    expect(performance.now() - startMs).toBeLessThan(30_000);
  } finally {
    clearInterval(clock);
    vi.useRealTimers();
  }
});

test('signPsbt explains that the signer does not support the method', async () => {
  await expect(connect().signPsbt('00')).rejects.toThrow(
    "Your remote signer doesn't support sending Bitcoin. Update your signer, or log in with your secret key. (Method not found: sign_psbt)",
  );
});

test('the client subscribes again after a relay has closed the subscription for answers', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  try {
    for (const relay of relays) relay.script({ closeRequests: 'error: too many' });
    const answer = connect().getPublicKey();
    await expect.poll(() => signer.requests.length).toBe(1); // Its answer is lost.
    for (const relay of relays) relay.script();
    await vi.advanceTimersByTimeAsync(15_000);
    const requests = () => relays[0].received.filter(([type]) => type === 'REQ').length;
    await expect.poll(requests).toBe(3); // Includes the signer's own request.
    await vi.advanceTimersByTimeAsync(5_000);
    expect(await answer).toBe(signer.pubkey);
  } finally {
    vi.useRealTimers();
  }
});

test('the transport logs in to relays that require it', async () => {
  for (const relay of relays) relay.script({ login: 'everyone' });
  const event = await new SecretKeySigner(generateSecretKey()).signEvent({ ...template, kind: 24_133 });
  const frames = transport.req([{ kinds: [24_133] }]);
  await transport.event(event);
  await expect.poll(async () => (await frames.next()).value).toContainEqual(event);
});

describe('an unanswered signature request', () => {
  const sent: { readonly id: string; readonly seconds: number }[] = [];
  let startMs: number;
  let resume = () => {};
  const silentTransport = {
    isConnected: true,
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
  const ask = (signal?: AbortSignal) =>
    connect({ transport: silentTransport as unknown as Nip46Transport })
      .signEvent(template, { signal })
      .catch((error: Error) => error.message);
  beforeEach(() => {
    vi.useFakeTimers();
    sent.length = 0;
    startMs = Date.now();
  });
  afterEach(() => void vi.useRealTimers());

  test('is resent after 30, 90 and 210 s and when the app resumes, each minute as a new event', async () => {
    const failure = ask();
    await vi.advanceTimersByTimeAsync(100_000);
    resume();
    await vi.advanceTimersByTimeAsync(200_000);
    expect(await failure).toBe('Signer timed out');
    expect(sent.map(({ seconds }) => seconds)).toEqual([0, 30, 90, 105, 210]);
    // Signers ignore requests that they have already received, and those older than their connection.
    const ids = sent.map(({ id }) => id);
    expect(ids.map((id) => ids.indexOf(id))).toEqual([0, 0, 2, 3, 4]);
  });

  test('is not resent after the caller has aborted it', async () => {
    const waiting = new AbortController();
    const failure = ask(waiting.signal);
    await vi.advanceTimersByTimeAsync(4_000);
    waiting.abort(new Error('too late'));
    expect(await failure).toBe('too late');
    await vi.advanceTimersByTimeAsync(300_000);
    expect(sent).toHaveLength(1);
  });
});
