import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  clearStreamAuthState,
  isStreamAuthBlocked,
  lendStreamAuthKeys,
  noteStreamAuthAnswer,
  noteStreamAuthSent,
  noteStreamChallenge,
  onStreamAuthStale,
  onStreamKeysAdded,
  pickStreamKeysToSign,
  registerStreamAuthKeys,
  signStreamAuthBatches,
  signStreamAuthNow,
  streamAuthKeysFor,
  streamAuthSettled,
  streamKeysAwaitingAuth,
  takeStaleStreamKeys,
} from './stream-auth.ts';
import { verifyEvent } from './verify-events.ts';

const RELAY = 'wss://relay.example';
const OTHER = 'wss://other.example';
const keys = Array.from({ length: 5 }, () => {
  const sk = generateSecretKey();
  return { pk: getPublicKey(sk), sk };
});
const [first, second] = keys as [(typeof keys)[0], (typeof keys)[0]];

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  clearStreamAuthState();
  vi.useRealTimers();
});

/** Answers the login of this key. */
function answer(pubkey: string, accepted: boolean, message = ''): void {
  noteStreamAuthSent(RELAY, `login of ${pubkey}`, pubkey);
  noteStreamAuthAnswer(RELAY, `login of ${pubkey}`, accepted, message);
}

test('registerStreamAuthKeys returns the keys that are new or gained a secret key or relays', () => {
  const heard: (readonly string[])[] = [];
  const release = onStreamKeysAdded((pubkeys) => heard.push(pubkeys));
  expect(registerStreamAuthKeys([{ pk: first.pk }], [RELAY])).toEqual([first.pk]);
  expect(registerStreamAuthKeys([{ pk: first.pk }], [`${RELAY}/`])).toEqual([]);
  expect(registerStreamAuthKeys([first], [RELAY])).toEqual([first.pk]);
  expect(registerStreamAuthKeys([first, second], [OTHER])).toEqual([first.pk, second.pk]);
  expect(streamAuthKeysFor(RELAY)).toEqual([first.pk]);
  expect(registerStreamAuthKeys([second], ['no relay%'])).toEqual([second.pk]);
  expect(registerStreamAuthKeys([second], [OTHER])).toEqual([]);
  expect(streamAuthKeysFor(RELAY)).toEqual([first.pk, second.pk]);
  release();
  expect(heard).toHaveLength(4);
});

test('lent keys are used until they are released, and registered keys permanently', () => {
  const { pk } = second;
  const releases = [[first, second], [second], [first]].map((lent) => lendStreamAuthKeys(lent, [RELAY]));
  registerStreamAuthKeys([first], [RELAY]);
  const left = releases.map((release) => {
    release();
    return streamAuthKeysFor(RELAY);
  });
  expect(left).toEqual([[first.pk, pk], [first.pk], [first.pk]]);
});

test('a lent key that is released before it has signed can log in the next time', async () => {
  noteStreamChallenge(RELAY, 'one');
  const release = lendStreamAuthKeys([first], [RELAY]);
  const picked = pickStreamKeysToSign(RELAY);
  release();
  expect(await signStreamAuthBatches('one', RELAY, picked).next()).toEqual({ done: true });
  lendStreamAuthKeys([first], [RELAY]);
  expect(pickStreamKeysToSign(RELAY)).toEqual([first.pk]);
});

test('each key is signed once per challenge, and again for the next one unless it was accepted', () => {
  registerStreamAuthKeys([...keys, { pk: 'f'.repeat(64) }]);
  noteStreamChallenge(RELAY, 'one');
  expect(pickStreamKeysToSign(RELAY)).toEqual(keys.map(({ pk }) => pk));
  expect(pickStreamKeysToSign(RELAY)).toEqual([]);
  answer(first.pk, true);
  answer(second.pk, false, 'restricted: no');
  expect(streamKeysAwaitingAuth(RELAY)).toEqual(keys.slice(2).map(({ pk }) => pk));
  noteStreamChallenge(RELAY, 'two');
  expect(pickStreamKeysToSign(RELAY)).toEqual(keys.slice(1).map(({ pk }) => pk));
});

describe('a relay that refuses stream keys', () => {
  beforeEach(() => {
    registerStreamAuthKeys(keys);
    noteStreamChallenge(RELAY, 'one');
  });

  test('is blocked, except for one key per new challenge, until it accepts a key', () => {
    for (const { pk } of keys.slice(0, 3)) answer(pk, false, 'restricted: no');
    expect(isStreamAuthBlocked(RELAY)).toBe(true);
    expect(streamAuthSettled(RELAY, [first.pk])).toBe(true);
    expect(pickStreamKeysToSign(RELAY)).toEqual([]);
    noteStreamChallenge(RELAY, 'two');
    expect(pickStreamKeysToSign(RELAY)).toEqual([first.pk]);
    expect(pickStreamKeysToSign(RELAY)).toEqual([]);
    answer(first.pk, true);
    expect(isStreamAuthBlocked(RELAY)).toBe(false);
  });

  test('is not blocked because of rate limits, or after it has accepted a key', () => {
    for (const { pk } of keys) answer(pk, false, 'rate-limited: slow down');
    expect(isStreamAuthBlocked(RELAY)).toBe(false);
    expect(takeStaleStreamKeys(RELAY)).toEqual(keys.map(({ pk }) => pk));
    answer(first.pk, true);
    for (const { pk } of keys.slice(1)) answer(pk, false, 'restricted: no');
    expect(isStreamAuthBlocked(RELAY)).toBe(false);
  });
});

test('requests wait 12 s for a login, then twice as long each time, up to five minutes', () => {
  registerStreamAuthKeys(keys);
  expect(streamAuthSettled(RELAY, [first.pk])).toBe(true); // never challenged
  const stale = vi.fn<(relay: string) => void>();
  const release = onStreamAuthStale(stale);
  noteStreamChallenge(RELAY, 'one');
  for (const waitMs of [12_000, 24_000, 48_000, 96_000, 192_000, 300_000, 300_000]) {
    vi.advanceTimersByTime(waitMs - 1);
    expect(streamAuthSettled(`${RELAY}/`, [first.pk])).toBe(false);
    vi.advanceTimersByTime(1);
    expect(streamAuthSettled(`${RELAY}/`, [first.pk])).toBe(true);
    expect(stale).toHaveBeenLastCalledWith(RELAY);
  }
  answer(first.pk, true);
  expect(streamAuthSettled(RELAY, [first.pk])).toBe(true);
  expect(streamAuthSettled(RELAY, ['f'.repeat(64)])).toBe(false); // not registered: it may still come
  expect(stale).toHaveBeenCalledTimes(7);
  release();
});

test('logins are signed for the given relay and challenge, singly or in batches of 64', async () => {
  vi.useRealTimers();
  const many = Array.from({ length: 70 }, () => generateSecretKey()).map((sk) => ({ pk: getPublicKey(sk), sk }));
  registerStreamAuthKeys([...many, { pk: 'f'.repeat(64) }]);
  const batches = [];
  for await (const batch of signStreamAuthBatches('word', RELAY)) batches.push(batch);
  expect(batches.map((batch) => batch.length)).toEqual([64, 6]);
  const [login] = signStreamAuthNow('word', RELAY, [many[0]!.pk]);
  for (const event of [login!, batches[0]![0]!, batches[1]![5]!]) {
    expect(verifyEvent(event)).toBe(true);
    expect(event).toMatchObject({
      kind: 22_242,
      tags: [
        ['relay', RELAY],
        ['challenge', 'word'],
      ],
    });
  }
  expect(batches.flat().map(({ pubkey }) => pubkey)).toEqual(many.map(({ pk }) => pk));
});
