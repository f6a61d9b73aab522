export type SwipeAxis = 'horizontal' | 'vertical';

export interface Swipe {
  readonly axis: SwipeAxis;
  /** Distance from the start of the touch, in pixels. */
  readonly dx: number;
  readonly dy: number;
}

export interface SwipeArea {
  readonly width: number;
  readonly height: number;
  readonly hasPrevious: boolean;
  readonly hasNext: boolean;
}

const LOCK_PX = 4;
const PAGE_SHARE = 0.2;
const CLOSE_SHARE = 0.15;
/** How far the images follow a finger if there is no further one in this direction. */
const RESISTANCE = 0.2;

/** The direction of a touch, once it has moved far enough. */
export function swipeAxis(dx: number, dy: number): SwipeAxis | undefined {
  if (Math.abs(dx) < LOCK_PX && Math.abs(dy) < LOCK_PX) return undefined;
  return Math.abs(dx) >= Math.abs(dy) ? 'horizontal' : 'vertical';
}

/** What lifting the finger does. Undefined if the images return to their place. */
export function planSwipe(
  { axis, dx, dy }: Swipe,
  { width, height, hasPrevious, hasNext }: SwipeArea,
): 'previous' | 'next' | 'close' | undefined {
  if (axis === 'vertical') return Math.abs(dy) > CLOSE_SHARE * height ? 'close' : undefined;
  if (Math.abs(dx) <= PAGE_SHARE * width) return undefined;
  if (dx > 0) return hasPrevious ? 'previous' : undefined;
  return hasNext ? 'next' : undefined;
}

/** How far the images move with the finger. */
export function followSwipe({ axis, dx }: Swipe, { hasPrevious, hasNext }: SwipeArea): number {
  if (axis === 'vertical') return 0;
  return (dx > 0 ? hasPrevious : hasNext) ? dx : dx * RESISTANCE;
}
