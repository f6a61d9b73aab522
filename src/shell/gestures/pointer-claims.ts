// Coordinates gestures on the same pointer: the gesture that starts dragging claims it, and the others are cancelled.
import type { Release } from '#src/core/contracts/release.ts';

const claimed = new Set<number>();
let cancelling = false;

/** Whether a list is dragging or panning with this pointer. */
export const isPointerClaimed = (pointerId: number): boolean => claimed.has(pointerId);

export function claimPointer(pointerId: number): Release {
  claimed.add(pointerId);
  return () => void claimed.delete(pointerId);
}

/**
 * True while `cancelOtherGestures` runs. The real pointer is still down, so the gesture that owns it ignores this
 * event.
 */
export const isSyntheticPointerCancel = (): boolean => cancelling;

/** Cancels other press and swipe handlers on the pointer's target. `own` is the element whose gesture continues. */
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
