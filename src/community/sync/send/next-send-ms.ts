import { nowMs } from '#src/core/clock.ts';

/** How far messages may be dated ahead of the clock if many are written at the same time. */
const MAX_AHEAD_MS = 1_000;

let lastMs = -Infinity;

/**
 * Returns the date for a new message. Unique on this device, so that everyone sees messages in the order of these
 * calls.
 */
export function nextSendMs(): number {
  const now = nowMs();
  const isTaken = lastMs >= now && lastMs < now + MAX_AHEAD_MS;
  lastMs = isTaken ? lastMs + 1 : now;
  return lastMs;
}
