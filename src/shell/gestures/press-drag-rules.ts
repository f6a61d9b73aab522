// The rules for presses in a scrolling list, scrolling at its edges, and momentum after a pan. Distances are in pixels,
// times in milliseconds, speeds in pixels per millisecond.

export const HOLD_MS = 300;
export const CLICK_SUPPRESSION_MS = 300;
export const MENU_SLOP_PX = 6;
/** Ending a press that has moved this far drops the row; otherwise nothing happens. */
export const MOVED_SLOP_PX = 10;

const PICKUP_SLOP_PX = 5;
const PAN_SLOP_PX = 10;
const EDGE_ZONE_PX = 56;
const EDGE_SPEED = { min: 2, max: 14 };
const VELOCITY_WINDOW_MS = 100;
const FLING_FRESH_MS = 50;
const FLING_START = 0.1;
const FLING_LIMIT = 8;
const FLING_STOP = 0.02;
const MOMENTUM_TIME_MS = 325;
/** A press that stops a list moving at least this fast doesn't also activate the row under the finger. */
export const FAST_FLING = 0.3;

export type PressOutcome = 'wait' | 'pickup' | 'pan' | 'leave';

/** The meaning of a press after moving by (dx, dy). Horizontal movement is left to other gestures. */
export function planPressMove(dx: number, dy: number, pickupOnMove: boolean): PressOutcome {
  const distance = Math.hypot(dx, dy);
  if (pickupOnMove) return distance > PICKUP_SLOP_PX ? 'pickup' : 'wait';
  if (distance <= PAN_SLOP_PX) return 'wait';
  return Math.abs(dx) > 2 * Math.abs(dy) ? 'leave' : 'pan';
}

export interface ScrollBox {
  readonly top: number;
  readonly height: number;
  readonly scrollTop: number;
  readonly scrollHeight: number;
}

/** How far the list scrolls per frame while a row is dragged at `y`; faster towards the edge. */
export function edgeScrollStep(y: number, { top, height, scrollTop, scrollHeight }: ScrollBox): number {
  const zone = Math.min(EDGE_ZONE_PX, height / 2);
  const speed = (distance: number) =>
    Math.max(EDGE_SPEED.min, ((zone - Math.max(0, distance)) / zone) * EDGE_SPEED.max);
  const [fromTop, fromBottom] = [y - top, top + height - y];
  if (fromTop < zone && scrollTop > 0) return -speed(fromTop);
  if (fromBottom < zone && scrollTop + height < scrollHeight - 1) return speed(fromBottom);
  return 0;
}

export interface PanSample {
  readonly timeMs: number;
  readonly y: number;
}

export const addPanSample = (samples: readonly PanSample[], next: PanSample): PanSample[] => [
  ...samples.filter(({ timeMs }) => next.timeMs - timeMs <= VELOCITY_WINDOW_MS),
  next,
];

/** The initial speed of the momentum; 0 if the finger had stopped before lifting. */
export function releaseVelocity(samples: readonly PanSample[], nowMs: number): number {
  const [first, last] = [samples[0], samples.at(-1)];
  if (!first || !last || last.timeMs <= first.timeMs || nowMs - last.timeMs > FLING_FRESH_MS) return 0;
  const velocity = -(last.y - first.y) / (last.timeMs - first.timeMs);
  return Math.abs(velocity) < FLING_START ? 0 : Math.max(-FLING_LIMIT, Math.min(FLING_LIMIT, velocity));
}

/** One frame of the momentum: the distance to scroll and the remaining speed, 0 at the end. */
export function momentumStep(velocity: number, elapsedMs: number): { distance: number; velocity: number } {
  const decay = Math.exp(-elapsedMs / MOMENTUM_TIME_MS);
  const left = velocity * decay;
  return {
    distance: velocity * MOMENTUM_TIME_MS * (1 - decay),
    velocity: Math.abs(left) < FLING_STOP ? 0 : left,
  };
}
