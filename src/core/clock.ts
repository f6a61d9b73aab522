// The only code that reads the time. Events carry relay time, bookkeeping of this device its own.
import type { Release } from './contracts/release.ts';

let offsetMs = 0;

/** The device's own clock: for ages, back-off and other bookkeeping that never leaves the device. */
export const deviceMs = (): number => Date.now();
export const deviceSeconds = (): number => Math.floor(Date.now() / 1000);

/** The time as the relays have it: for everything that others see. */
export const nowMs = (): number => Date.now() + offsetMs;
export const nowSeconds = (): number => Math.floor(nowMs() / 1000);

/** How far the relays' clock is ahead of the device's. */
export const clockOffsetMs = (): number => offsetMs;
export function setClockOffset(ms: number): void {
  offsetMs = Number.isFinite(ms) ? Math.round(ms) : 0;
}
export const resetClockOffset = (): void => setClockOffset(0);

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
