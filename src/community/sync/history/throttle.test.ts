import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { throttled } from './throttle.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a throttled action still runs on time after the clock was set back by an hour', () => {
  const action = vi.fn<() => void>();
  const throttle = throttled(1_500, action);
  throttle.ring();
  vi.advanceTimersByTime(0);
  vi.setSystemTime(Date.now() - 3_600_000);
  throttle.ring();
  vi.advanceTimersByTime(1_500);
  expect(action).toHaveBeenCalledTimes(2);
});
