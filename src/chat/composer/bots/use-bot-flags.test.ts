import { afterEach, expect, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { checkFlags } from './use-bot-flags.ts';

afterEach(() => void vi.useRealTimers());

test('checkFlags leaves most of the time to other requests while it checks 10,000 members', async () => {
  vi.useFakeTimers();
  const people = Array.from({ length: 10_000 }, (_, index) => index.toString(16).padStart(64, '0'));
  let busyMs = 0;
  const query = async () => {
    busyMs += 100;
    await sleep(100);
    return [];
  };
  const { signal } = new AbortController();
  void checkFlags(people, { source: { query }, store: { query: async () => [] }, signal });
  await vi.advanceTimersByTimeAsync(5_000);
  expect(busyMs).toBeGreaterThan(0);
  expect(busyMs).toBeLessThan(1_500);
});
