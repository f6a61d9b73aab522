import 'fake-indexeddb/auto';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds, resetClockOffset, setClockOffset, sleep } from '../clock.ts';
import { setActivePubkey } from '../config/active-account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { Pubkey } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { runExitResets } from '../exit-resets.ts';
import { owedEventsPrefix } from '../names/kv-prefixes.ts';
import { RelayRefusalError } from '../relay/relay-rejection-text.ts';
import { getLocalDb } from '../store/local-db.ts';
import { oweToRelays } from './owe-to-relays.ts';
import { setWireInputs } from '../wire/wire-inputs.ts';
import { registerDeletionCheck } from './deletion-checks.ts';
import { startOutboxRetry } from './outbox-retry.ts';
import type { OwedMessage } from './owed-events.ts';
import { sendOwedEvents } from './send-owed-events.ts';

const ANA = 'a'.repeat(64) as Pubkey;
const BO = 'b'.repeat(64) as Pubkey;
const GOOD = 'wss://good.example/';
const BAD = 'wss://bad.example/';
const SILENT = 'wss://silent.example/';
const MINUTE_MS = 60_000;

/** Answers each event; a string is a refusal. */
type Answer = (name: string, relay: string) => Promise<unknown> | string | undefined;

let sent: string[];
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  sent = [];
  setActivePubkey(ANA);
  const { kv } = getLocalDb();
  for (const { key } of await kv.list({ prefix: 'owed:' })) await kv.delete(key);
  return async () => {
    await runExitResets();
    vi.useRealTimers();
  };
});

const eventOf = (name: string): NostrEvent => ({
  id: name.padEnd(64, '0'),
  kind: 1059,
  pubkey: ANA,
  created_at: 1,
  tags: [],
  content: name,
  sig: '',
});
const owedTo = async (account: Pubkey) =>
  (await getLocalDb().kv.list({ prefix: owedEventsPrefix(account) })).map(({ key }) => key);

const offline = async () => {
  throw new Error('offline');
};

/** Writes an event that one relay accepts, while the others give these answers. */
async function write(name: string, answers: readonly Promise<unknown>[] = [offline()], message?: OwedMessage) {
  void Promise.allSettled(answers); // As in the app, the sender handles refusals.
  const count = async () => (await owedTo(ANA)).length + (await owedTo(BO)).length;
  const before = await count();
  oweToRelays(
    eventOf(name),
    [GOOD, BAD, SILENT].slice(0, answers.length + 1),
    [Promise.resolve(), ...answers],
    message,
  );
  await expect.poll(count).toBe(before + answers.length);
  vi.advanceTimersByTime(10);
}

let frames: number;
const poolWith = (answer: Answer = () => undefined) => {
  frames = 0;
  const relay = (url: string) => ({
    async event({ content }: NostrEvent) {
      frames++;
      const refusal = answer(content, url);
      if (typeof refusal === 'string') throw new RelayRefusalError(refusal);
      await refusal;
      sent.push(content);
    },
  });
  return { relay, writeRelays: [] as readonly string[] } as RelayPool;
};

/** Returns the number of events that were sent, including refused ones. */
async function pass(minutes: number, answer?: Answer): Promise<number> {
  const pool = poolWith(answer);
  for (let minute = 0; minute < minutes; minute++) {
    vi.advanceTimersByTime(MINUTE_MS);
    await sendOwedEvents(pool, 1_000, new AbortController().signal);
  }
  return frames;
}

test('events that a relay never accepts keep back no others', async () => {
  for (const name of ['old 1', 'old 2', 'old 3', 'a', 'b', 'c']) await write(name);
  const frames = await pass(24 * 60, (name) => (name.startsWith('old') ? 'error: event is too old' : undefined));
  expect(sent.toSorted()).toEqual(['a', 'b', 'c']);
  expect(frames).toBeLessThan(80);
});

test('accounts on one device neither wait for each other nor send each other’s events', async () => {
  setActivePubkey(BO);
  for (let index = 0; index < 6; index++) await write(`bo ${index}`);
  setActivePubkey(ANA);
  await write('ana');
  await pass(10);
  expect(sent).toEqual(['ana']);
  expect(await owedTo(BO)).toHaveLength(6);
});

test('is stored while a relay may still answer, and deleted when that accepts or refuses for good', async () => {
  let answer = (_refusals: readonly (string | undefined)[]) => {};
  const answered = new Promise<readonly (string | undefined)[]>((resolve) => (answer = resolve));
  const refusalOf = async (index: number) => {
    const refusal = (await answered)[index];
    if (refusal) throw new RelayRefusalError(refusal);
  };
  for (const index of [0, 1, 2]) await write(`${index}`, [refusalOf(index)]);
  answer([undefined, 'blocked: not you', 'auth-required: log in first']);
  await expect.poll(() => owedTo(ANA)).toHaveLength(1);
  await pass(1);
  expect(sent).toEqual(['2']);
});

test('a message that was deleted meanwhile isn’t sent any more', async () => {
  const message: OwedMessage = { feature: 'dm', place: 'here', rumorId: 'gone' };
  await write('gone', [new Promise(() => {})], message);
  await write('kept', [new Promise(() => {})], { ...message, rumorId: 'kept' });
  await pass(1);
  expect(sent).toEqual([]);
  const release = registerDeletionCheck('dm', async ({ rumorId }) => rumorId === 'gone');
  await pass(5);
  release();
  expect(sent).toEqual(['kept']);
  expect(await owedTo(ANA)).toEqual([]);
});

test('a disappearing message is sent until it expires, even if the device’s clock is ahead', async () => {
  onTestFinished(resetClockOffset);
  setClockOffset(-3_600_000);
  for (const [name, lifetimeSecs] of Object.entries({ short: 30, long: 600 })) {
    const tags = [['expiration', `${nowSeconds() + lifetimeSecs}`]];
    oweToRelays({ ...eventOf(name), tags }, [BAD], [offline()]);
  }
  await expect.poll(() => owedTo(ANA)).toHaveLength(2);
  await pass(1);
  expect(sent).toEqual(['long']);
});

test('a relay that limits the rate is asked ever less often', async () => {
  for (const name of ['a', 'b', 'c']) await write(name);
  expect(await pass(60, () => 'rate-limited: slow down')).toBeLessThan(20);
  await pass(10);
  expect(sent.toSorted()).toEqual(['a', 'b', 'c']);
});

test('is sent once the relay is known to be in use and the message not deleted, even if inboxes of others are silent', async () => {
  const follow = (...relays: string[]) =>
    setWireInputs(
      'test',
      relays.map((relay) => ({ relay, filters: [{}] })),
    );
  follow('wss://bad.example');
  oweToRelays(eventOf('a'), ['wss://bad.example'], [offline()], { feature: 'dm', place: 'here', rumorId: 'a' });
  const inboxes = Array.from({ length: 6 }, (_, index) => `wss://${index}.example`);
  oweToRelays(eventOf('b'), inboxes, inboxes.map(offline));
  await expect.poll(() => owedTo(ANA)).toHaveLength(7);
  follow();
  let answer = () => {};
  const silence = new Promise<void>((resolve) => (answer = resolve));
  const pool = poolWith((_, relay) => (inboxes.includes(relay) ? silence : undefined));
  const stop = startOutboxRetry(pool, 1_000);
  const release = registerDeletionCheck('dm', async () => false);
  await sleep(100);
  expect(sent).toEqual([]);
  follow('wss://bad.example');
  await expect.poll(() => sent).toEqual(['a']);
  for (const end of [stop, release, follow, answer]) end();
});

test('a page that is about to reload for another account sends nothing for that one', async () => {
  setActivePubkey(BO);
  await write('bo');
  setActivePubkey(ANA);
  const stop = startOutboxRetry(poolWith(), 1_000);
  await sleep(50);
  setActivePubkey(BO);
  registerDeletionCheck('dm', async () => false)(); // Starts another pass.
  await sleep(100);
  expect(sent).toEqual([]);
  stop();
});

test('only a few relays are asked at once', async () => {
  const relays = Array.from({ length: 20 }, (_, index) => `wss://relay-${index}.example`);
  oweToRelays(eventOf('a'), relays, relays.map(offline));
  await expect.poll(() => owedTo(ANA)).toHaveLength(relays.length);
  let [asked, most] = [0, 0];
  await pass(1, async () => {
    most = Math.max(most, ++asked);
    await sleep(5);
    asked--;
  });
  expect([sent.length, most]).toEqual([relays.length, 5]);
});

test('relays don’t wait for each other', async () => {
  let answer = () => {};
  const silence = new Promise<void>((resolve) => (answer = resolve));
  await write('a', [offline(), offline()]);
  const passing = pass(1, (_, relay) => (relay === BAD ? undefined : silence));
  await expect.poll(() => sent).toEqual(['a']);
  answer();
  await passing;
});
