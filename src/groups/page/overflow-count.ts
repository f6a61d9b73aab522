/** A button of a header, with room to spare. */
const BUTTON_PX = 52;

/**
 * How many of up to `max` buttons have to go elsewhere, so that the title beside them has room. `freePx` is what it has too
 * much, or below zero too little, now that `count` of them are gone.
 */
export function overflowCount(count: number, max: number, freePx: number): number {
  if (freePx < 0) return Math.min(max, count + Math.ceil(-freePx / BUTTON_PX));
  return Math.min(max, count > 0 && freePx >= BUTTON_PX ? count - 1 : count);
}
