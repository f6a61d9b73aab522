import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deviceMs } from '#src/core/clock.ts';
import { checkInOneTab } from './check-in-one-tab.ts';

const MINUTE_MS = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('checkInOneTab checks once a day even if no visit lasts a minute, and at the next one if there is more to do', async () => {
  const visits: number[] = [];
  for (let visit = 0; visit < 60; visit++) {
    const end = checkInOneTab('briefly', async () => {
      visits.push(visit);
      return deviceMs() + (visits.length === 1 ? 1 : 20) * MINUTE_MS;
    });
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    end();
    await vi.advanceTimersByTimeAsync(59 * MINUTE_MS);
  }
  expect(visits).toEqual([25, 26, 51]);
});

test('checkInOneTab repeats the check in one tab, also after a failure, until the other takes over', async () => {
  const checks = { first: 0, second: 0 };
  const end = checkInOneTab('here', async () => {
    checks.first++;
    throw new Error('no relay answers');
  });
  const endSecond = checkInOneTab('here', async () => {
    checks.second++;
    return deviceMs() + 60 * MINUTE_MS;
  });
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  expect(checks.first).toBeGreaterThan(2);
  expect(checks.second).toBe(0);

  const { first } = checks;
  end();
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  expect(checks).toEqual({ first, second: 1 });
  endSecond();
});
