import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { useWakeAt } from './use-wake-at.ts';

const HOUR_MS = 3_600_000;

afterEach(() => void vi.useRealTimers());

test('useWakeAt fires within a minute after the device wakes if the time passed during sleep', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const wake = vi.fn<() => void>();
  const dueMs = Date.now() + 2 * HOUR_MS;
  function Screen() {
    useWakeAt(dueMs, wake);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Screen />));
  vi.advanceTimersByTime(HOUR_MS);
  expect(wake).not.toHaveBeenCalled();
  vi.setSystemTime(Date.now() + 8 * HOUR_MS);
  vi.advanceTimersByTime(60_010);
  expect(wake).toHaveBeenCalledOnce();
  act(() => root.unmount());
});
