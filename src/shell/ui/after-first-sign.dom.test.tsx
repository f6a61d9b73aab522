import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let AfterFirstSign: (typeof import('./after-first-sign.tsx'))['AfterFirstSign'];

/** Each time on a page where nobody has done anything. */
beforeEach(async () => {
  vi.resetModules();
  ({ AfterFirstSign } = await import('./after-first-sign.tsx'));
});
afterEach(() => void vi.useRealTimers());

test.each<[string, () => unknown]>([
  ['the first sign of a person', () => document.dispatchEvent(new Event('pointerdown'))],
  ['a rest, on a screen that nobody touches', () => vi.advanceTimersByTime(30_000)],
])('begins with %s', (_, happens) => {
  vi.useFakeTimers();
  const host = document.createElement('div');
  const root = createRoot(host);
  act(() => root.render(<AfterFirstSign>upkeep</AfterFirstSign>));
  expect(host.textContent).toBe('');
  act(() => void happens());
  expect(host.textContent).toBe('upkeep');
  act(() => root.unmount());
});
