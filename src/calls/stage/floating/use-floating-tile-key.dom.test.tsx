import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useFloatingTileKey } from './use-floating-tile-key.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the floating window shows each speaker for at least two seconds, and keeps the last one', () => {
  const root = createRoot(document.createElement('div'));
  let shown: string | undefined;
  function Window({ speakingKey }: { readonly speakingKey?: string | undefined }) {
    shown = useFloatingTileKey({
      focusKey: undefined,
      screenShareKey: undefined,
      speakingKey,
      fallbackKey: 'first',
    });
    return null;
  }
  const hear = (speakingKey: string | undefined, forMs: number) => {
    act(() => root.render(<Window speakingKey={speakingKey} />));
    act(() => void vi.advanceTimersByTime(forMs));
    return shown;
  };
  expect(hear(undefined, 0)).toBe('first');
  expect(hear('ana', 100)).toBe('ana');
  expect(hear('ben', 1_000)).toBe('ana');
  expect(hear('ben', 1_000)).toBe('ben');
  expect(hear(undefined, 10_000)).toBe('ben');
  expect(hear('ana', 1)).toBe('ana');
  act(() => root.unmount());
});
