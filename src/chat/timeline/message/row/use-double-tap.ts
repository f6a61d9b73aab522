import { useRef, type PointerEvent } from 'react';

const MAX_PRESS_MS = 250;
const MAX_DRIFT_PX = 10;
const MAX_PAUSE_MS = 300;
const MAX_DISTANCE_PX = 24;

/** Taps on these elements don't count. */
const INTERACTIVE =
  'a, button, input, textarea, select, img, video, audio, iframe, [contenteditable]:not([contenteditable="false"]), [role="button"], [role="menuitem"]';

interface Tap {
  readonly x: number;
  readonly y: number;
  readonly atMs: number;
}

/** Detects two quick taps of a finger in the same position. */
export function useDoubleTap(onDoubleTap: (() => void) | undefined) {
  const press = useRef<Tap>(undefined);
  const lastTap = useRef<Tap>(undefined);
  return {
    onPointerDown(event: PointerEvent): void {
      const counts = event.pointerType === 'touch' && onDoubleTap && isInside(event);
      press.current = counts ? tapOf(event) : undefined;
    },
    onPointerUp(event: PointerEvent): void {
      const pressed = press.current;
      press.current = undefined;
      if (!pressed || !onDoubleTap || !isInside(event) || (event.target as Element).closest(INTERACTIVE)) return;
      const tap = tapOf(event);
      const before = lastTap.current;
      lastTap.current = undefined;
      if (tap.atMs - pressed.atMs > MAX_PRESS_MS || distance(tap, pressed) > MAX_DRIFT_PX) return;
      if (before && tap.atMs - before.atMs <= MAX_PAUSE_MS && distance(tap, before) <= MAX_DISTANCE_PX) onDoubleTap();
      else lastTap.current = tap;
    },
  };
}

/** False for events from menus and the like, which bubble through React although they are elsewhere in the DOM. */
const isInside = ({ currentTarget, target }: PointerEvent): boolean => currentTarget.contains(target as Node);

const tapOf = ({ clientX, clientY, timeStamp }: PointerEvent): Tap => ({ x: clientX, y: clientY, atMs: timeStamp });

const distance = (a: Tap, b: Tap): number => Math.hypot(a.x - b.x, a.y - b.y);
