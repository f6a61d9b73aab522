import type { PointerEvent } from 'react';

/** A finger that moved further scrolled the list. */
const MAX_PRESS_MOVE_PX = 10;

interface Press {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
}

/** There is one finger that chooses, whatever list it is on. */
let pending: Press | undefined;

export interface PressHandlers {
  readonly onPointerDown: (event: PointerEvent) => void;
  readonly onPointerUp: (event: PointerEvent) => void;
  readonly onPointerCancel: (event: PointerEvent) => void;
}

/**
 * For the rows of a list beside a text area, which keeps the focus, and with it the keyboard of a phone. A mouse chooses
 * when it goes down, a finger when it lifts.
 */
export function pressHandlers(activate: () => void): PressHandlers {
  return {
    onPointerDown: (event) => {
      event.preventDefault();
      const { pointerType, pointerId, clientX: x, clientY: y } = event;
      if (pointerType !== 'mouse') pending = { pointerId, x, y };
      else if (event.button === 0) activate();
    },
    onPointerUp: ({ pointerId, clientX, clientY }) => {
      if (pending?.pointerId !== pointerId) return;
      const moved = Math.hypot(clientX - pending.x, clientY - pending.y);
      pending = undefined;
      if (moved <= MAX_PRESS_MOVE_PX) activate();
    },
    onPointerCancel: ({ pointerId }) => {
      if (pending?.pointerId === pointerId) pending = undefined;
    },
  };
}
