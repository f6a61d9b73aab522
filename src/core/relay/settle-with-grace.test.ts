import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { settleWithGrace, type GraceResult } from './settle-with-grace.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const after = <Value>(ms: number, value: Value): Promise<Value> =>
  new Promise((resolve) => setTimeout(resolve, ms, value));

test.each([
  ['starts the grace period when the first promise settles', 2_000, 2_100, 'pending'],
  ['waits for all promises without a grace period', 0, 5_000, 'fulfilled'],
  ['resolves as soon as all promises have settled', 60_000, 5_000, 'fulfilled'],
])('settleWithGrace %s', async (_, graceMs, endsMs, status) => {
  let results: readonly GraceResult<string>[] | undefined;
  const refusal = after(200, '').then(() => Promise.reject(new Error('refused')));
  const waiting = settleWithGrace([after(100, 'quick'), refusal, after(5_000, 'slow')], graceMs);
  void waiting.then((all) => {
    results = all;
  });
  await vi.advanceTimersByTimeAsync(endsMs - 1);
  expect(results).toBeUndefined();
  await vi.advanceTimersByTimeAsync(1);
  expect(results?.map((result) => result.status)).toEqual(['fulfilled', 'rejected', status]);
});
