import type { PointerEvent } from 'react';
import { expect, test, vi } from 'vitest';
import { pressHandlers } from './press-handlers.ts';

const at = (clientX: number, options: object = {}) =>
  ({ pointerType: 'touch', pointerId: 1, clientX, clientY: 0, preventDefault() {}, ...options }) as PointerEvent;

test.each([
  ['a finger that moved 10 px', at(0), at(10), 1],
  ['a finger that scrolled', at(0), at(11), 0],
  ['another finger', at(0), at(0, { pointerId: 2 }), 0],
  ['the mouse', at(0, { pointerType: 'mouse', button: 0 }), at(0, { pointerType: 'mouse' }), 1],
  ['its right button', at(0, { pointerType: 'mouse', button: 2 }), at(0, { pointerType: 'mouse' }), 0],
])('%s', (_, down, up, times) => {
  const activate = vi.fn<() => void>();
  const { onPointerDown, onPointerUp, onPointerCancel } = pressHandlers(activate);
  onPointerDown(down);
  onPointerUp(up);
  expect(activate).toHaveBeenCalledTimes(times);
  onPointerCancel(down);
});
