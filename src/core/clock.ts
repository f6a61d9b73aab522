// The only code that reads the time. Events carry relay time, bookkeeping of this device its own, and how long something
// lasts is measured with a clock that nobody sets.
import type { Release } from './contracts/release.ts';
import { Listeners } from './listeners.ts';

/** The device's clock counts as set when it has moved this much against the steady one. */
const LEAP_MS = 2_000;

let offsetMs = 0;
/** How far the device's clock was ahead of the steady one when the offset was measured; nothing before that. */
let measuredAheadMs: number | undefined;
const corrections = new Listeners<[byMs: number]>();
let correctedMs = 0;
/** How far the relays' time has been ahead of the steady clock, as far as anybody could tell when it was asked for last. */
let knownAheadMs: number | undefined;

/** The device's own clock: for dates of bookkeeping that outlive the page. It can be wrong, and be set at any moment. */
export const deviceMs = (): number => Date.now();
export const deviceSeconds = (): number => Math.floor(Date.now() / 1000);

/** For how long something lasts: counts from the page's start, whatever happens to the device's clock. */
export const steadyMs = (): number => Math.round(performance.now());

/** The time as the relays have it: for everything that others see. */
export const nowMs = (): number => {
  const byDevice = Date.now() + offsetMs;
  if (measuredAheadMs === undefined) return byDevice;
  // The steady clock may rest while the device sleeps, but it never runs ahead: less was set back by somebody.
  const bySteadyClock = steadyMs() + measuredAheadMs + offsetMs;
  return byDevice < bySteadyClock - LEAP_MS ? bySteadyClock : byDevice;
};
export const nowSeconds = (): number => Math.floor(nowMs() / 1000);

/** How far the relays' clock is ahead of the device's. */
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

/** Whether the offset was measured, and nobody has set the device's clock since. */
export const isClockMeasured = (): boolean =>
  measuredAheadMs !== undefined && Math.abs(Date.now() - steadyMs() - measuredAheadMs) <= LEAP_MS;

/** The sum of all corrections so far, also by whoever has set the device's clock: what was dated before is off by them. */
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

/** Calls back when the relays' time turns out to be another than it seemed. */
export const onClockCorrected = (listener: (byMs: number) => void): Release => corrections.subscribe(listener);

/** Resolves after `ms`, or at once when the signal ends the wait; it never fails. */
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

/** Calls once, when the page has nothing better to do, or at the latest after `withinMs`. */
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
