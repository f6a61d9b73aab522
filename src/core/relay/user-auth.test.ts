/*
 * Checks how relay logins are signed, on a fake clock: the pauses after reconnects, the sharing of
 * one signature per challenge, and the errors. A fake signer returns the template as an event and
 * counts its calls.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Signer } from '../contracts/signer.ts';
import { UserAuth } from './user-auth.ts';

const RELAY = 'wss://relay.example';
const PUBKEY = 'a'.repeat(64);

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * `signedBy` lets the signer answer with a different public key than the account's.
 */
function authWith(isLocalKey: boolean, signedBy = PUBKEY) {
  const signEvent = vi.fn<Signer['signEvent']>(async (template) => ({
    ...template,
    id: '',
    pubkey: signedBy,
    sig: '',
  }));
  return { auth: new UserAuth(() => ({ pubkey: PUBKEY, isLocalKey, signer: { signEvent } })), signEvent };
}

// For a signer that asks the user, the pause grows fourfold with each login: 5 s, 20 s, then 80 s,
// which is capped at 60 s.
test.each([
  ['a local key', true, [5_000, 5_000, 5_000, 5_000]],
  ['a signer that asks the user', false, [5_000, 20_000, 60_000, 60_000]],
])('UserAuth limits how often %s signs after reconnects', async (_, isLocalKey, holdsMs) => {
  const { auth, signEvent } = authWith(isLocalKey);
  await auth.sign(RELAY, 'challenge 0', () => undefined);
  for (const [index, holdMs] of holdsMs.entries()) {
    auth.forgetSocket(RELAY);
    const login = auth.sign(RELAY, `challenge ${index + 1}`, () => 'the latest');
    // One millisecond before the pause ends, the count still shows only the earlier logins.
    await vi.advanceTimersByTimeAsync(holdMs - 1);
    expect(signEvent).toHaveBeenCalledTimes(index + 1);
    await vi.advanceTimersByTimeAsync(1);
    expect((await login).tags).toContainEqual(['challenge', 'the latest']);
  }
  await vi.advanceTimersByTimeAsync(900_000);
  auth.forgetSocket(RELAY);
  // No timer is advanced here, so this would never resolve if a pause were still running.
  await auth.sign(RELAY, 'much later', () => undefined);
});

test('a challenge is signed once, and a login for a closed socket resolves with the next one', async () => {
  const { auth, signEvent } = authWith(true);
  const logins = [auth.sign(RELAY, 'one', () => undefined), auth.sign(RELAY, 'one', () => undefined)];
  await Promise.all(logins);
  await auth.sign(RELAY, 'one', () => undefined);
  expect(signEvent).toHaveBeenCalledTimes(1);
  auth.forgetSocket(RELAY);
  const held = auth.sign(RELAY, 'two', () => 'three');
  // This drops the waiting login as the one in progress, so the next call begins its own. When the
  // pause ends, the older one sees that it isn't the latest and returns the newer promise, hence
  // two signatures in all.
  auth.forgetSocket(RELAY);
  const latest = auth.sign(RELAY, 'three', () => 'three');
  await vi.advanceTimersByTimeAsync(5_000);
  expect(await held).toBe(await latest);
  expect(signEvent).toHaveBeenCalledTimes(2);
});

test('UserAuth rejects without an account, or if the signer uses another account', async () => {
  const signedOut = new UserAuth(() => undefined);
  await expect(signedOut.sign(RELAY, 'one', () => undefined)).rejects.toThrow('no signer available');
  const { auth } = authWith(true, 'b'.repeat(64));
  await expect(auth.sign(RELAY, 'one', () => undefined)).rejects.toThrow('another account');
});
