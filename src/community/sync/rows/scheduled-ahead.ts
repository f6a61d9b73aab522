// Handles messages with a future date: clocks differ slightly, and a message dated far ahead must not stay at the end
// of the list.

/** Messages dated further ahead aren't shown yet. */
export const FUTURE_SKEW_MS = 5_000;
/** Messages dated further ahead than this are ignored. */
export const MAX_WAIT_MS = 3_600_000;

/** Whether the message will be shown soon. */
export const isScheduledAhead = (ms: number, nowMs: number): boolean =>
  ms - nowMs > FUTURE_SKEW_MS && ms - nowMs <= MAX_WAIT_MS;
