/*
 * Checks when a login that gets no answer counts as accepted, on a fake clock so that no test
 * really waits. The helper sends a login, reports a later message as read and then asks which
 * logins passed. The last test puts a fake storage behind new trackers to imitate reloads.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { steadyMs } from '../clock.ts';
import { UnansweredLogins } from './unanswered-logins.ts';

let logins: UnansweredLogins;
beforeEach(() => {
  vi.useFakeTimers();
  logins = new UnansweredLogins('wss://relay.example/');
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Sends a login, and returns the logins that count as accepted after `waitMs`. */
function logIn(id: string, waitMs: number): readonly string[] {
  logins.add(id);
  // Only logins sent strictly before the read time can pass, so the clock has to move between the
  // two calls.
  vi.advanceTimersByTime(1);
  logins.noteRead(steadyMs());
  vi.advanceTimersByTime(waitMs);
  return logins.takeSilent();
}

test('a login counts as accepted after 3 s without an answer, and later ones immediately', () => {
  logins.noteRead(steadyMs());
  // Sent in the same millisecond as the read message, so even 10 s of silence prove nothing.
  logins.add('unread');
  vi.advanceTimersByTime(10_000);
  expect(logins.takeSilent()).toEqual([]);
  logins.forgetSocket();
  expect(logIn('first', 1_000)).toEqual([]);
  vi.advanceTimersByTime(2_000);
  expect(logins.takeSilent()).toEqual(['first']);
  logins.forgetSocket();
  expect(logIn('second', 0)).toEqual(['second']);
});

test('a relay that answered a login late is waited for again', () => {
  expect(logIn('first', 3_000)).toEqual(['first']);
  expect(logins.noteAnswer('first', true)).toBe(true);
  // The late answer settled that this relay does answer, so no length of silence lets this login
  // pass.
  expect(logIn('second', 3_000)).toEqual([]);
  expect(logins.noteAnswer('second', true)).toBe(true);
});

test('a relay that does not answer logins is remembered after a reload, until it answers one', () => {
  let stored: string | null = null;
  vi.stubGlobal('localStorage', {
    getItem: () => stored,
    setItem: (_: string, text: string) => (stored = text),
    removeItem: () => (stored = null),
  });
  const visit = (relay: string) => (logins = new UnansweredLogins(relay));
  visit('wss://silent.example/');
  logIn('first', 3_000);
  visit('wss://silent.example/');
  expect(logIn('second', 0)).toEqual(['second']);
  visit('wss://other.example/');
  expect(logIn('third', 0)).toEqual([]);
  visit('wss://silent.example/');
  logins.add('fourth');
  logins.noteAnswer('fourth', true);
  visit('wss://silent.example/');
  expect(logIn('fifth', 0)).toEqual([]);
});
