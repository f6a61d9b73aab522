import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { throttled } from './throttle.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a clock that is set back by an hour holds nothing up', () => {
  const action = vi.fn<() => void>();
  const throttle = throttled(1_500, action);
  throttle.ring();
  vi.advanceTimersByTime(0);
  vi.setSystemTime(Date.now() - 3_600_000);
  throttle.ring();
  vi.advanceTimersByTime(1_500);
  expect(action).toHaveBeenCalledTimes(2);
});
