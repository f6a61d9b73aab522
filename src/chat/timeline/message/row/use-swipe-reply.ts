'use no memo';

import { useRef, useState, type TouchEvent } from 'react';
import { hapticSelection } from '#src/shell/gestures/haptics.ts';
import { isLightboxOpen } from './lightbox-open.ts';

const DEAD_ZONE_PX = 5;
/** How far a message can be dragged. */
const MAX_OFFSET_PX = 100;
const REPLY_FROM_PX = 60;

interface Swipe {
  readonly x: number;
  readonly y: number;
  isLocked: boolean;
  hasKnocked: boolean;
  offset: number;
}

/** Swiping a message to the left replies to it. */
export function useSwipeReply(onReply: (() => void) | undefined) {
  const swipe = useRef<Swipe>(undefined);
  /** How far the message has been dragged; `undefined` while it isn't. */
  const [dragged, setDragged] = useState<number>();

  function reset(): Swipe | undefined {
    const ended = swipe.current;
    swipe.current = undefined;
    setDragged(undefined);
    return ended;
  }
  function onTouchStart({ currentTarget, target, touches }: TouchEvent): void {
    const touch = touches[0];
    // Touches in popovers and lightboxes bubble through React, although those are elsewhere in the DOM.
    const isInside = currentTarget.contains(target as Node);
    if (touches.length > 1) return void reset(); // Several fingers zoom.
    if (!touch || !onReply || !isInside || isLightboxOpen() || movesSideways(target as Element)) return;
    swipe.current = { x: touch.clientX, y: touch.clientY, isLocked: false, hasKnocked: false, offset: 0 };
  }
  function onTouchMove({ touches }: TouchEvent): void {
    const [touch, current] = [touches[0], swipe.current];
    if (!touch || !current) return;
    if (isLightboxOpen()) return void reset();
    const left = current.x - touch.clientX;
    const vertical = Math.abs(touch.clientY - current.y);
    if (!current.isLocked) {
      if (Math.abs(left) < DEAD_ZONE_PX && vertical < DEAD_ZONE_PX) return;
      if (left <= 2 * vertical) return void reset();
      current.isLocked = true;
    }
    current.offset = Math.min(Math.max(left, 0), MAX_OFFSET_PX);
    setDragged(current.offset);
    if (current.offset < REPLY_FROM_PX || current.hasKnocked) return;
    current.hasKnocked = true;
    hapticSelection();
  }
  function onTouchEnd(): void {
    const ended = reset();
    if (ended && ended.offset >= REPLY_FROM_PX && !isLightboxOpen()) onReply?.();
  }

  const offset = dragged ?? 0;
  return {
    offset,
    dragging: dragged !== undefined,
    /** Progress towards triggering a reply, from 0 to 1. */
    progress: Math.min(1, offset / REPLY_FROM_PX),
    touchHandlers: { onTouchStart, onTouchMove, onTouchEnd, onTouchCancel: () => void reset() },
  };
}

/** Whether horizontal movement already does something there: it scrolls wide code, or moves a slider or the cursor. */
function movesSideways(target: Element): boolean {
  const wide = target.closest('.overflow-x-auto');
  return !!target.closest('input[type="range"], textarea') || (!!wide && wide.scrollWidth > wide.clientWidth);
}
