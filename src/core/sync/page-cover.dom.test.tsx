import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useCoverPage, useIsPageCovered } from './page-cover.ts';

test('the page stays covered between two steps of joining, but not 5 s after the last one', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const root = createRoot(document.createElement('div'));
  let isCovered = false;
  function Step({ isUnderway }: { readonly isUnderway: boolean }) {
    useCoverPage(isUnderway);
    isCovered = useIsPageCovered();
    return null;
  }
  const show = (isUnderway: boolean) => act(() => root.render(<Step isUnderway={isUnderway} />));
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

  show(true);
  show(false);
  await pass(4_000);
  show(true);
  await pass(60_000);
  expect(isCovered).toBe(true);
  show(false);
  await pass(5_000);
  expect(isCovered).toBe(false);
  act(() => root.unmount());
});
