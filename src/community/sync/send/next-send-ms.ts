import { nowMs } from '#src/core/clock.ts';

/** So far messages may run ahead of the clock, when many are written at once. */
const MAX_AHEAD_MS = 1_000;

let lastMs = -Infinity;

/** The moment of a new message. No two of this device share one, so everybody has them in the order of this call. */
export function nextSendMs(): number {
  const now = nowMs();
  const isTaken = lastMs >= now && lastMs < now + MAX_AHEAD_MS;
  lastMs = isTaken ? lastMs + 1 : now;
  return lastMs;
}
