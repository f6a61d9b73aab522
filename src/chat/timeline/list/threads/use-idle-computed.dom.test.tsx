import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useIdleComputed } from './use-idle-computed.ts';

/** Renders one element after another in the same container and returns the text that each shows. */
function stage(): (element: ReactNode) => string {
  const place = document.createElement('div');
  const root = createRoot(place);
  return (element) => {
    act(() => root.render(element));
    return place.textContent;
  };
}

const Costly = ({ name, value }: { readonly name: string; readonly value: number }) =>
  useIdleComputed(name, () => value * 2, [value]) ?? 'not yet';

test('useIdleComputed computes when the page is idle, or after 250 ms of continuous changes', () => {
  vi.useFakeTimers();
  // Time passes, but the page never gets to run its timers.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  const draw = stage();
  expect(draw(<Costly name="a" value={1} />)).toBe('not yet');
  clock.mockReturnValue(200);
  expect(draw(<Costly name="a" value={2} />)).toBe('not yet');
  clock.mockReturnValue(250);
  expect(draw(<Costly name="a" value={3} />)).toBe('6');
  clock.mockRestore();
  expect(draw(<Costly name="b" value={3} />)).toBe('not yet');
  act(() => void vi.runAllTimers());
  expect(draw(<Costly name="b" value={3} />)).toBe('6');
  vi.useRealTimers();
});
