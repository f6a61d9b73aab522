import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { PacedReading } from './paced-reading.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  [100, 10],
  [1, 910],
  [60_000, 1],
])('PacedReading pauses ten times as long as a read takes: %i ms, %i reads in 10 s', async (ms, times) => {
  const reading = new PacedReading();
  let count = 0;
  const read = () => {
    count++;
    void reading.run(() => sleep(ms));
  };
  reading.request(read);
  await vi.advanceTimersByTimeAsync(1);
  expect(count).toBe(1);
  for (let at = 0; at < 10_000; at++) {
    reading.request(read);
    await vi.advanceTimersByTimeAsync(1);
  }
  expect(Math.abs(count - times)).toBeLessThanOrEqual(1);
});

test('PacedReading reads the last change at most a minute after a long read', async () => {
  const reading = new PacedReading();
  const again = vi.fn<() => void>();
  void reading.run(() => sleep(30_000));
  reading.request(again);
  await vi.advanceTimersByTimeAsync(89_000);
  expect(again).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_001);
  expect(again).toHaveBeenCalledOnce();
});
