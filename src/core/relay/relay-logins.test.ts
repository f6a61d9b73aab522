import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { sleep } from '../clock.ts';
import type { EventTemplate } from '../contracts/events.ts';
import { noteRelayHabit } from './relay-habits.ts';
import { onAnswersRefuted } from './relay-logins.ts';
import type { OpenSocket } from './relay-link.ts';
import { RoutedRelayPool } from './relay-pool.ts';
import { collectUntilEose } from './relay-set-query.ts';
import { clearStreamAuthState, registerStreamAuthKeys } from './stream-auth.ts';

const TIMEOUT_MS = 8_000;
const NOW = Math.floor(Date.now() / 1000);
const [stream, other] = [generateSecretKey(), generateSecretKey()].map((sk) => ({ pk: getPublicKey(sk), sk }));
const sentTo = (kind: number, recipient?: string, sk = generateSecretKey()) =>
  finalizeEvent({ kind, content: '', tags: recipient ? [['p', recipient]] : [], created_at: NOW }, sk);
const wrap = sentTo(1_059, other!.pk, stream!.sk);

const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
const sk = generateSecretKey();
/** An account whose signer takes this long. */
const logInAfter = (signerMs: number) => {
  const signEvent = async (template: EventTemplate) => {
    await sleep(signerMs);
    return finalizeEvent({ ...template, tags: template.tags.map((tag) => [...tag]) }, sk);
  };
  pool.configure({
    relaySets,
    account: { pubkey: getPublicKey(sk), isLocalKey: signerMs === 0, signer: { signEvent } },
  });
};

let relay: TestRelay;
let pool: RoutedRelayPool;
const wrapsOf = async (...streams: readonly { readonly pk: string }[]) => {
  const hidden: string[] = [];
  const filter = { kinds: [1_059], authors: streams.map(({ pk }) => pk) };
  const options = { timeoutMs: TIMEOUT_MS, onHidden: (pubkeys: readonly string[]) => hidden.push(...pubkeys) };
  const wraps = await collectUntilEose(pool.relay(relay.url), [filter], options);
  return { ids: wraps.map(({ id }) => id), hidden };
};

beforeEach(async () => {
  relay = await startTestRelay({ login: 'streams' });
  relay.add(wrap);
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  onTestFinished(pool.watch());
  registerStreamAuthKeys([stream!]);
});
afterEach(async () => {
  clearStreamAuthState();
  await pool.close();
  await relay.close();
});

test.each([
  [400, 0],
  [400, 800],
  [0, 800],
])(
  'a request sent before the login is repeated after it (AUTH after %i ms, answers after %i ms)',
  async (asksAfterMs, answerMs) => {
    noteRelayHabit(relay.url, 'asks');
    relay.script({ asksAfterMs, answerMs });
    expect((await wrapsOf(stream!)).ids).toEqual([wrap.id]);
  },
);

test('an answer given before the relay’s first login challenge is reported as incomplete', async () => {
  const refuted: string[] = [];
  onTestFinished(onAnswersRefuted((url) => refuted.push(url)));
  relay.script({ asksAfterMs: 500 });
  expect((await wrapsOf(stream!)).ids).toEqual([]);
  await expect.poll(() => refuted).toEqual([relay.url]);
  expect((await wrapsOf(stream!)).ids).toEqual([wrap.id]);
});

test('a slow login is not assumed to be accepted if the relay has answered one before', async () => {
  noteRelayHabit(relay.url, 'answers');
  relay.script({ loginMs: 3_500 });
  expect((await wrapsOf(stream!)).ids).toEqual([wrap.id]);
});

test('a refused login hides only the stream of its key', async () => {
  relay.script({ refuseLogins: ({ pubkey }) => (pubkey === other!.pk ? 'error: busy' : undefined) });
  registerStreamAuthKeys([other!]);
  expect(await wrapsOf(stream!, other!)).toEqual({ ids: [wrap.id], hidden: [other!.pk] });
  await expect(wrapsOf(other!)).rejects.toMatchObject({ isHidden: true });
});

test.each([
  ['a legacy message', true, sentTo(4, other!.pk)],
  ['a wrap without a recipient', true, sentTo(1_059)],
  ['a wrap with a recipient', false, sentTo(1_059, other!.pk)],
])('a relay that refuses all logins and sends %s may hide other wraps: %o', async (_, mayHide, event) => {
  relay.clear();
  relay.add(event);
  // It only pretends to hide something.
  relay.script({ login: 'none', refuseLogins: 'restricted: members only' });
  const answer = wrapsOf(stream!).catch((error: unknown) => error);
  await expect.poll(() => relay.socketCount).toBe(1);
  relay.sendRaw('["AUTH","challenge"]');
  expect(await answer).toMatchObject(mayHide ? { isHidden: true } : { ids: [], hidden: [] });
});

test('a request ends when the relay repeats its challenge with each refusal', async () => {
  logInAfter(0);
  const closeRequests = () => {
    relay.sendRaw(JSON.stringify(['AUTH', pool.relays.get(relay.url)!.challenge]));
    return 'auth-required: members only';
  };
  relay.script({ closeRequests });
  await expect(wrapsOf(stream!)).rejects.toThrow('closed');
});

test('an event that was refused before the login does not wait for every other login', async () => {
  logInAfter(0);
  registerStreamAuthKeys([other!]);
  relay.script({ login: 'everyone', loginMs: 200, takesSilently: ({ pubkey }) => pubkey === other!.pk });
  const sent = pool.relay(relay.url).event(sentTo(1), { signal: AbortSignal.timeout(4_500) });
  await expect(sent).resolves.toBeUndefined();
});

test('the live subscription does not wait for a slow signer when a stream was refused', async () => {
  logInAfter(60_000);
  relay.script({ refuseLogins: 'error: busy' });
  const filters = [{ kinds: [1_059], authors: [stream!.pk] }];
  const answer = pool.relay(relay.url).req(filters, { turn: 'first', signal: AbortSignal.timeout(2_500) });
  expect((await answer[Symbol.asyncIterator]().next()).value?.[0]).toBe('EOSE');
});

test('a relay that never answers logins is not read again after each lost socket', async () => {
  const refuted: string[] = [];
  onTestFinished(onAnswersRefuted((url) => refuted.push(url)));
  relay.script({ takesSilently: ({ kind }) => kind === 22_242 });
  for (let visit = 0; visit < 2; visit++) {
    expect((await wrapsOf(stream!)).ids).toEqual([wrap.id]);
    relay.cut();
    await expect.poll(() => pool.relays.get(relay.url)!.openForMs).toBe(0);
  }
  expect(refuted).toEqual([]);
});
