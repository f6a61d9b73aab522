// Gestures that meet on one pointer: whoever has begun to drag claims it and tells the others to let go.
import type { Release } from '#src/core/contracts/release.ts';

const claimed = new Set<number>();
let cancelling = false;

/** Whether a list is dragging or panning with this pointer. */
export const isPointerClaimed = (pointerId: number): boolean => claimed.has(pointerId);

export function claimPointer(pointerId: number): Release {
  claimed.add(pointerId);
  return () => void claimed.delete(pointerId);
}

/** True while `cancelOtherGestures` runs: the pointer itself goes on, so a gesture that owns it ignores this cancel. */
export const isSyntheticPointerCancel = (): boolean => cancelling;

/** Makes press and swipe handlers below the pointer let go. `own` is the element whose gesture has won. */
export function cancelOtherGestures(
  target: EventTarget | null,
  own: Element | null,
  pointerId: number,
  pointerType: string,
): void {
  if (!(target instanceof Element) || target === own) return;
  cancelling = true;
  try {
    target.dispatchEvent(new PointerEvent('pointercancel', { bubbles: true, pointerId, pointerType }));
  } finally {
    cancelling = false;
  }
}
