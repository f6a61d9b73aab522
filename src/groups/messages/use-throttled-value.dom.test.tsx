import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useThrottledValue } from './use-throttled-value.ts';

test('useThrottledValue returns a constantly changing value once per interval', () => {
  vi.useFakeTimers();
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
  });
  const taken = new Set<number>();
  function Probe({ value }: { readonly value: number }) {
    taken.add(useThrottledValue(value, 20_000));
    return null;
  }
  for (let value = 0; value < 10; value++) {
    act(() => root.render(<Probe value={value} />));
    act(() => void vi.advanceTimersByTime(5_000));
  }
  expect([...taken]).toEqual([0, 4, 8]);
});
