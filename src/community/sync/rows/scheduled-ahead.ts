// Messages dated ahead: clocks differ a little, and whoever dates further ahead must not stand below all others for good.

/** A message is shown as long as it is dated no further ahead. */
export const FUTURE_SKEW_MS = 5_000;
/** What is dated further ahead is not waited for. */
export const MAX_WAIT_MS = 3_600_000;

/** Whether the message will show by itself before long. */
export const isScheduledAhead = (ms: number, nowMs: number): boolean =>
  ms - nowMs > FUTURE_SKEW_MS && ms - nowMs <= MAX_WAIT_MS;
