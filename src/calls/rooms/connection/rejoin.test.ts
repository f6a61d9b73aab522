import { DisconnectReason } from 'livekit-client';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { isRejoinableDisconnect, keepRejoining } from './rejoin.ts';

let isOnline: boolean;
let page: EventTarget;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  isOnline = true;
  page = new EventTarget();
  vi.stubGlobal('navigator', {
    get onLine() {
      return isOnline;
    },
  });
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  });
});

/** Records the time of each attempt, in seconds. */
function connecting(succeedsAt = Infinity) {
  const beganMs = performance.now();
  const triedAt: number[] = [];
  const connect = async () => {
    triedAt.push(Math.round((performance.now() - beganMs) / 1_000));
    if (triedAt.length < succeedsAt) throw new Error('refused');
  };
  return { connect, triedAt };
}

test('keepRejoining retries at growing intervals for three minutes', async () => {
  const { connect, triedAt } = connecting();
  const isBack = keepRejoining(connect, new AbortController().signal);
  await vi.advanceTimersByTimeAsync(200_000);
  expect(await isBack).toBe(false);
  expect(triedAt.slice(0, 7)).toEqual([0, 1, 3, 7, 15, 25, 35]);
  expect(triedAt.at(-1)).toBe(175);
});

test('keepRejoining waits for the network, and connects immediately when it is back', async () => {
  isOnline = false;
  const { connect, triedAt } = connecting(1);
  const isBack = keepRejoining(connect, new AbortController().signal);
  await vi.advanceTimersByTimeAsync(32_000);
  expect(triedAt).toEqual([]);
  isOnline = true;
  page.dispatchEvent(new Event('online'));
  expect(await isBack).toBe(true);
  expect(triedAt).toEqual([32]);
});

test('keepRejoining stops when the user leaves', async () => {
  const leaving = new AbortController();
  const { connect, triedAt } = connecting();
  const isBack = keepRejoining(connect, leaving.signal);
  await vi.advanceTimersByTimeAsync(2_000);
  leaving.abort();
  expect(await isBack).toBe(false);
  expect(triedAt).toEqual([0, 1]);
});

test.each([
  [undefined, true],
  [DisconnectReason.SERVER_SHUTDOWN, true],
  [DisconnectReason.PARTICIPANT_REMOVED, false],
  [DisconnectReason.CLIENT_INITIATED, false],
])('isRejoinableDisconnect for the reason %s returns %s', (reason, comesBack) =>
  expect(isRejoinableDisconnect(reason)).toBe(comesBack),
);
