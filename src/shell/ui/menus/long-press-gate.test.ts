import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLongPressGate } from './long-press-gate.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('a menu that was requested too early opens after a press of 700 ms', () => {
  const [gate, open] = [createLongPressGate(), vi.fn<() => void>()];
  gate.press(open);
  expect(gate.mayOpen()).toBe(false);
  vi.advanceTimersByTime(699);
  expect(open).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(open).toHaveBeenCalledOnce();
});

test('a finger that is lifted early opens no menu, and openAtOnce allows one immediately', () => {
  const [gate, open] = [createLongPressGate(), vi.fn<() => void>()];
  gate.press(open);
  gate.mayOpen();
  gate.letGo();
  vi.advanceTimersByTime(2_000);
  expect(open).not.toHaveBeenCalled();

  gate.press(open);
  gate.openAtOnce();
  expect(gate.mayOpen()).toBe(true);
});
