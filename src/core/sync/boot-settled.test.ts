import { expect, onTestFinished, test, vi } from 'vitest';
import { isBootSettled, limitBootTime, markBootSettled, onBootSettled, restartBoot } from './boot-settled.ts';

test('restartBoot gives a login the full time limit, however long the page has been open', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const wake = vi.fn<() => void>();
  onBootSettled(wake);
  limitBootTime();
  vi.advanceTimersByTime(5_000);
  expect([isBootSettled(), wake.mock.calls.length]).toEqual([true, 1]);
  restartBoot();
  vi.advanceTimersByTime(4_000);
  expect(isBootSettled()).toBe(false);
  markBootSettled();
  expect([isBootSettled(), wake.mock.calls.length]).toEqual([true, 2]);
});
