import type { PointerEvent } from 'react';
import { expect, test, vi } from 'vitest';
import { pressHandlers } from './press-handlers.ts';

const at = (clientX: number, options: object = {}) =>
  ({ pointerType: 'touch', pointerId: 1, clientX, clientY: 0, preventDefault() {}, ...options }) as PointerEvent;

test.each([
  ['a finger that moves by 10 px activates', at(0), at(10), 1],
  ['a finger that moves by 11 px does not activate', at(0), at(11), 0],
  ['the release of another finger does not activate', at(0), at(0, { pointerId: 2 }), 0],
  ['the main mouse button activates', at(0, { pointerType: 'mouse', button: 0 }), at(0, { pointerType: 'mouse' }), 1],
  [
    'the right mouse button does not activate',
    at(0, { pointerType: 'mouse', button: 2 }),
    at(0, { pointerType: 'mouse' }),
    0,
  ],
])('pressHandlers: %s', (_, down, up, times) => {
  const activate = vi.fn<() => void>();
  const { onPointerDown, onPointerUp, onPointerCancel } = pressHandlers(activate);
  onPointerDown(down);
  onPointerUp(up);
  expect(activate).toHaveBeenCalledTimes(times);
  onPointerCancel(down);
});
