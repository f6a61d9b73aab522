import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { clockOffsetMs, isClockMeasured, nowMs, resetClockOffset } from '../clock.ts';
import type { Release } from '../contracts/release.ts';
import {
  medianOffset,
  parseHttpDate,
  relayClockSample,
  relayTimeSettled,
  setClockRelays,
  syncRelayClock,
  watchRelayClock,
} from './relay-clock.ts';

const RELAYS = ['wss://a.example', 'wss://b.example', 'wss://c.example', 'wss://d.example'];
/** In the middle of a second, because the headers only have whole ones. */
const NOW_MS = Date.UTC(2026, 0, 1) + 500;
const HOUR_MS = 3_600_000;

beforeEach(() => {
  vi.useFakeTimers({ now: NOW_MS });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  resetClockOffset();
});

const dateIn = (aheadMs: number): string => new Date(NOW_MS + aheadMs).toUTCString();

/** The desktop shell asks the relays. Each is ahead by this many milliseconds, or doesn't answer. */
function relaysAhead(...aheadMs: (number | undefined)[]): void {
  const httpDate = async (url: string) => {
    const ms = aheadMs[RELAYS.indexOf(url.replace('https:', 'wss:'))];
    if (ms === undefined) throw new Error('no answer');
    return { date: dateIn(ms) };
  };
  vi.stubGlobal('sarvikDesktop', { httpDate });
}

test.each([
  ['follows three relays that agree, against a fourth', [10_000, 10_000, 10_000, 40_000], 10_000],
  ['ignores the time of only two relays', [10_000, 10_000, undefined, undefined], 0],
  ['ignores a difference of one second', [1_000, 1_000, 1_000, 1_000], 0],
  ['ignores relays that contradict each other', [10_000, 40_000, 70_000, 100_000], 0],
])('syncRelayClock %s', async (_, aheadMs, offsetMs) => {
  relaysAhead(...aheadMs);
  await syncRelayClock(RELAYS);
  expect(clockOffsetMs()).toBe(offsetMs);
});

test.each([
  ['a single relay that agrees with', [1_000], true],
  ['a single relay that contradicts', [10_000], false],
  ['a relay on the same device, against two others, that agrees with', [0, HOUR_MS, HOUR_MS], false],
])('%s the device clock settles the time: %j ms ahead, %s', async (_, aheadMs, isMeasured) => {
  relaysAhead(...aheadMs);
  await syncRelayClock(RELAYS);
  expect([clockOffsetMs(), isClockMeasured()]).toEqual([0, isMeasured]);
});

test('a failed measurement keeps the previous clock offset', async () => {
  relaysAhead(60_000, 60_000, 60_000);
  await syncRelayClock(RELAYS);
  relaysAhead();
  await syncRelayClock(RELAYS);
  expect(clockOffsetMs()).toBe(60_000);
});

describe('the time from the relays', () => {
  let stop: Release;
  const isSettled = () => relayTimeSettled() === undefined;
  beforeEach(() => setClockRelays(RELAYS));
  afterEach(() => stop());

  test.each([
    ['ahead', HOUR_MS],
    ['back', -HOUR_MS],
  ])('is pending at first, and again after the device’s clock is set %s', async (_, byMs) => {
    relaysAhead(0, 0, 0);
    stop = watchRelayClock();
    expect(isSettled()).toBe(false);
    await relayTimeSettled();
    expect(isSettled()).toBe(true);

    vi.setSystemTime(Date.now() + byMs);
    expect(isSettled()).toBe(false);
    await relayTimeSettled();
    expect([isSettled(), Math.round((nowMs() - NOW_MS) / 1000)]).toEqual([true, 0]);
  });

  test('is pending for at most three seconds if no relay answers', async () => {
    vi.stubGlobal('sarvikDesktop', { httpDate: () => new Promise(() => {}) });
    stop = watchRelayClock();
    const settled = relayTimeSettled();
    await vi.advanceTimersByTimeAsync(3_000);
    await settled;
    expect(isSettled()).toBe(true);
  });

  test('is correct if the device’s clock changes during the measurement', async () => {
    let answer = () => {};
    const late = new Promise<void>((resolve) => (answer = resolve));
    const httpDate = async (url: string) => {
      if (url.includes('//d.')) await late;
      return { date: dateIn(0) };
    };
    vi.stubGlobal('sarvikDesktop', { httpDate });
    vi.setSystemTime(NOW_MS + HOUR_MS);
    stop = watchRelayClock();
    const settled = relayTimeSettled();
    await vi.advanceTimersByTimeAsync(0);
    vi.setSystemTime(NOW_MS);
    answer();
    await settled;
    expect([isSettled(), nowMs()]).toEqual([true, NOW_MS]);
  });

  test('stays pending during a new measurement although an earlier one was abandoned', async () => {
    relaysAhead(0, 0, 0);
    stop = watchRelayClock();
    await relayTimeSettled();
    await vi.advanceTimersByTimeAsync(1_000);
    vi.setSystemTime(Date.now() + HOUR_MS);
    vi.stubGlobal('sarvikDesktop', { httpDate: () => new Promise(() => {}) });
    void relayTimeSettled();
    await vi.advanceTimersByTimeAsync(2_500);
    expect(isSettled()).toBe(false);
  });

  test('is correct immediately after the device’s clock is set back', async () => {
    relaysAhead(0, 0, 0);
    stop = watchRelayClock();
    await relayTimeSettled();
    vi.setSystemTime(NOW_MS - HOUR_MS);
    expect(nowMs()).toBe(NOW_MS);
  });
});

test('too few relays to determine the time are asked less and less often', async () => {
  const httpDate = vi.fn<() => Promise<object>>(async () => ({ date: dateIn(-HOUR_MS) }));
  vi.stubGlobal('sarvikDesktop', { httpDate });
  setClockRelays(RELAYS.slice(0, 2));
  const stop = watchRelayClock();
  const countIn = async (minutes: number) => {
    httpDate.mockClear();
    await vi.advanceTimersByTimeAsync(minutes * 60_000);
    return httpDate.mock.calls.length / 2;
  };
  expect([await countIn(10), await countIn(110), await countIn(240)]).toEqual([5, 3, 4]);
  stop();
});

test('a web page takes the time from its own server, corrected by the Age header', async () => {
  const answer = (age: string) =>
    vi.fn<(url: string) => Promise<Response>>(async () => new Response('', { headers: { Date: dateIn(0), Age: age } }));
  vi.stubGlobal('location', { origin: 'https://ostrel.example' });
  for (const [age, offsetMs] of [
    ['30', 30_000],
    ['-5', 0],
    ['1e3', 0],
  ] as const) {
    const fetched = answer(age);
    vi.stubGlobal('fetch', fetched);
    await syncRelayClock([]);
    expect(clockOffsetMs()).toBe(offsetMs);
    expect(fetched.mock.calls[0]?.[0]).toMatch(/^https:\/\/ostrel\.example\/\?clock=[0-9a-z]+$/);
  }
});

test('relayClockSample returns undefined if the answer takes too long', async () => {
  vi.stubGlobal('fetch', async () => {
    vi.advanceTimersByTime(9_000);
    return new Response('', { headers: { Date: dateIn(0) } });
  });
  expect(await relayClockSample('wss://a.example')).toBeUndefined();
});

test.each([
  ['Sun, 06 Nov 1994 08:49:37 GMT', 784_111_777],
  ['Sun, 06 Nov 1994 08:49:60 GMT', 784_111_800],
  ['Sun, 6 Nov 1994 08:49:37 GMT', undefined],
  ['Sun, 06 Nov 1994 08:49:37 UTC', undefined],
  ['Sun, 06 nov 1994 08:49:37 GMT', undefined],
  ['Sun, 06 Nov 1994 24:49:37 GMT', undefined],
])('parseHttpDate accepts only the exact date format: %s', (text, seconds) =>
  expect(parseHttpDate(text)).toBe(seconds),
);

test('medianOffset returns the upper of the two middle samples', () => {
  expect(medianOffset([1_000, 2_000, 3_000, 4_000])).toBe(3_000);
});
