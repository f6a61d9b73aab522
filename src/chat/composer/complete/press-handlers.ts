import type { PointerEvent } from 'react';

/** A finger that moves further is scrolling the list. */
const MAX_PRESS_MOVE_PX = 10;

interface Press {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
}

/** Shared by all lists, because only one finger can choose at a time. */
let pending: Press | undefined;

export interface PressHandlers {
  readonly onPointerDown: (event: PointerEvent) => void;
  readonly onPointerUp: (event: PointerEvent) => void;
  readonly onPointerCancel: (event: PointerEvent) => void;
}

/**
 * Handlers for the rows of a list beside a text area. They leave the focus in the text area, which keeps a phone's
 * keyboard open. A mouse chooses on press, a finger on release.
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
