import { nowSeconds } from '#src/core/clock.ts';

/** Within this, the order of messages is worth more than their date. */
export const MAX_AHEAD_SECS = 5;

/** Messages are dated in whole seconds. An answer within the same one would stand before or after by chance. */
export function dateAfter(latestSecs: number | undefined): number {
  const now = nowSeconds();
  return latestSecs === undefined ? now : Math.max(now, Math.min(latestSecs + 1, now + MAX_AHEAD_SECS));
}
