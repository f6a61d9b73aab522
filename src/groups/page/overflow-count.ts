/** The width of a header button, with a margin. */
const BUTTON_PX = 52;

/**
 * How many of up to `max` buttons must move into the menu, so that the title next to them has enough room. `freePx` is
 * the title's spare width while `count` buttons are in the menu; negative if it has too little.
 */
export function overflowCount(count: number, max: number, freePx: number): number {
  if (freePx < 0) return Math.min(max, count + Math.ceil(-freePx / BUTTON_PX));
  return Math.min(max, count > 0 && freePx >= BUTTON_PX ? count - 1 : count);
}
