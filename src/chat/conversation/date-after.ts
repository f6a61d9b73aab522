import { nowSeconds } from '#src/core/clock.ts';

/** Up to this difference, the order of messages matters more than their exact time. */
export const MAX_AHEAD_SECS = 5;

/**
 * Messages are dated in whole seconds. Without this, a reply within the same second could be sorted before the message
 * that it answers.
 */
export function dateAfter(latestSecs: number | undefined): number {
  const now = nowSeconds();
  return latestSecs === undefined ? now : Math.max(now, Math.min(latestSecs + 1, now + MAX_AHEAD_SECS));
}
