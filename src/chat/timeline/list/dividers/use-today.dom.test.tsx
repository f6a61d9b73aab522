import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import { useToday } from './use-today.ts';

afterEach(() => {
  resetClockOffset();
  vi.useRealTimers();
});

test('useToday updates after a sleep through midnight, and when the clock offset changes', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: new Date(2026, 2, 4, 20) });
  const screen = document.createElement('div');
  const Today = () => new Date(useToday() * 1_000).getDate();
  const root = createRoot(screen);
  act(() => root.render(<Today />));
  expect(screen.textContent).toBe('4');
  vi.setSystemTime(new Date(2026, 2, 5, 8));
  act(() => void vi.advanceTimersByTime(60_000));
  expect(screen.textContent).toBe('5');
  // The device's clock turns out to be one day behind.
  act(() => setClockOffset(86_400_000));
  expect(screen.textContent).toBe('6');
  act(() => root.unmount());
});
