// The rules for horizontal swipes. Distances are in pixels along the gesture's direction, times in milliseconds.

const SLOP = 10;
const VERTICAL_DOMINANCE = 1.5;
const COMMIT_FRACTION = 0.25;
const FLING = 0.3;
const SAMPLE_WINDOW_MS = 100;
const FRESH_RELEASE_MS = 50;

export const DEFAULT_SETTLE_MS = 200;
export const UNDERLAY_SHIFT = 0.18;

export interface SwipeSample {
  readonly atMs: number;
  readonly dx: number;
}

export type SwipeIntent = 'undecided' | 'ignore' | 'drag';

/** Vertical movement is left to the list; movement in the opposite direction is ignored. */
export function planSwipeStart(dx: number, dy: number): SwipeIntent {
  const vertical = Math.abs(dy);
  if (vertical > SLOP && vertical > VERTICAL_DOMINANCE * Math.abs(dx)) return 'ignore';
  return dx > SLOP ? 'drag' : 'undecided';
}

export function addSwipeSample(samples: readonly SwipeSample[], next: SwipeSample): SwipeSample[] {
  const all = [...samples, next];
  const firstKept = all.findIndex(({ atMs }) => next.atMs - atMs <= SAMPLE_WINDOW_MS);
  return all.slice(Math.max(0, Math.min(firstKept, all.length - 2)));
}

/** 0 if the finger stopped before lifting. */
export function swipeVelocity(samples: readonly SwipeSample[], releasedMs: number): number {
  const first = samples[0];
  const last = samples.at(-1);
  if (!first || !last || last.atMs <= first.atMs || releasedMs - last.atMs > FRESH_RELEASE_MS) return 0;
  return (last.dx - first.dx) / (last.atMs - first.atMs);
}

export const isSwipeCommitted = (distance: number, width: number, velocity: number): boolean =>
  velocity > FLING || (distance > COMMIT_FRACTION * width && velocity > -FLING);

/** The duration of the remaining movement, which continues at the finger's speed. */
export function settleMs(distance: number, width: number, speed: number): number {
  if (speed <= 0.2) return DEFAULT_SETTLE_MS;
  const relaxed = 90 + (distance / width) * 160;
  return Math.round(Math.min(relaxed, Math.max(90, (2.5 * distance) / speed)));
}
