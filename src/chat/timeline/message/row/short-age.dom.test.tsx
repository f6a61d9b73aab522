import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { ShortAge } from './short-age.tsx';

afterEach(() => void vi.useRealTimers());

test('ShortAge updates every minute while the page stays open', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: 1_000_050_000 });
  const page = document.createElement('div');
  const root = createRoot(page);
  const after = (seconds: number) => {
    act(() => void vi.advanceTimersByTime(seconds * 1000));
    return page.textContent;
  };
  act(() => root.render(<ShortAge since={1_000_000} />));
  expect([after(9), after(1), after(59), after(1)]).toEqual(['now', '1m', '1m', '2m']);
  act(() => root.unmount());
});
