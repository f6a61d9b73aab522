// The only code that reads the time: relay time for events, device time for local bookkeeping, and a monotonic clock
// for durations.
import type { Release } from './contracts/release.ts';
import { Listeners } from './listeners.ts';

/** When the device clock moves further than this against the steady clock, it was changed by hand. */
const LEAP_MS = 2_000;

let offsetMs = 0;
/** How far the device clock was ahead of the steady clock when the offset was measured; undefined until then. */
let measuredAheadMs: number | undefined;
const corrections = new Listeners<[byMs: number]>();
let correctedMs = 0;
/** How far relay time was ahead of the steady clock at the last check. */
let knownAheadMs: number | undefined;

/** The device clock, for stored dates that outlive the page. It can be wrong, and can change at any moment. */
export const deviceMs = (): number => Date.now();
export const deviceSeconds = (): number => Math.floor(Date.now() / 1000);

/** Milliseconds since the page was opened, for durations. Changes of the device clock don't affect it. */
export const steadyMs = (): number => Math.round(performance.now());

/** Relay time, for everything that others see. */
export const nowMs = (): number => {
  const byDevice = Date.now() + offsetMs;
  if (measuredAheadMs === undefined) return byDevice;
  // The steady clock may pause while the device sleeps but never runs ahead. So if the device clock is behind it, the
  // device clock was set back.
  const bySteadyClock = steadyMs() + measuredAheadMs + offsetMs;
  return byDevice < bySteadyClock - LEAP_MS ? bySteadyClock : byDevice;
};
export const nowSeconds = (): number => Math.floor(nowMs() / 1000);

/** How far relay time is ahead of the device clock. */
export const clockOffsetMs = (): number => offsetMs;
export function setClockOffset(ms: number): void {
  noteLeap();
  const before = nowMs();
  offsetMs = Number.isFinite(ms) ? Math.round(ms) : 0;
  measuredAheadMs = Date.now() - steadyMs();
  const byMs = nowMs() - before;
  correctedMs += byMs;
  knownAheadMs = nowMs() - steadyMs();
  if (Math.abs(byMs) > LEAP_MS) corrections.notify(byMs);
}
export function resetClockOffset(): void {
  offsetMs = 0;
  measuredAheadMs = undefined;
  knownAheadMs = undefined;
}

/** Whether the offset was measured and the device clock hasn't been changed since. */
export const isClockMeasured = (): boolean =>
  measuredAheadMs !== undefined && Math.abs(Date.now() - steadyMs() - measuredAheadMs) <= LEAP_MS;

/**
 * The sum of all corrections so far, including changes of the device clock. Earlier timestamps are off by what was
 * added since.
 */
export function clockCorrectionMs(): number {
  noteLeap();
  return correctedMs;
}

function noteLeap(): void {
  const aheadMs = nowMs() - steadyMs();
  const byMs = aheadMs - (knownAheadMs ?? aheadMs);
  if (knownAheadMs !== undefined && Math.abs(byMs) <= LEAP_MS) return;
  correctedMs += byMs;
  knownAheadMs = aheadMs;
}

/** Notifies when relay time was corrected noticeably. */
export const onClockCorrected = (listener: (byMs: number) => void): Release => corrections.subscribe(listener);

/** Resolves after `ms` or as soon as the signal aborts. Never rejects. */
export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal?.aborted) return resolve();
    const done = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', done);
      resolve();
    };
    const timer = setTimeout(done, ms);
    signal?.addEventListener('abort', done, { once: true });
  });
}

/** Runs the action once, when the browser is idle or after `withinMs` at the latest. */
export function whenIdle(action: () => void, withinMs: number): Release {
  if (typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(action);
    return () => clearTimeout(timer);
  }
  const request = requestIdleCallback(action, { timeout: withinMs });
  return () => cancelIdleCallback(request);
}

export function every(ms: number, action: () => void): Release {
  const timer = setInterval(action, ms);
  return () => clearInterval(timer);
}
