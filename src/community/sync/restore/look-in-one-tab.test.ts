import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deviceMs } from '#src/core/clock.ts';
import { lookInOneTab } from './look-in-one-tab.ts';

const MINUTE_MS = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('one of two looks again and again, also after a failure, and the other goes on when that one ends', async () => {
  const looks = { first: 0, second: 0 };
  const end = lookInOneTab('here', async () => {
    looks.first++;
    throw new Error('no relay answers');
  });
  const endSecond = lookInOneTab('here', async () => {
    looks.second++;
    return deviceMs() + 60 * MINUTE_MS;
  });
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  expect(looks.first).toBeGreaterThan(2);
  expect(looks.second).toBe(0);

  const { first } = looks;
  end();
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  expect(looks).toEqual({ first, second: 1 });
  endSecond();
});
