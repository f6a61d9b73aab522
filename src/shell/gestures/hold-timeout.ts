import type { Release } from '#src/core/contracts/release.ts';

const LATE_MS = 50;

/**
 * The timer behind press-and-hold. One that fires late comes out of a stall in which the finger may have left, so it
 * first lets the waiting input events arrive; they can still cancel it.
 */
export function holdTimeout(callback: () => void, ms: number): Release {
  let timer: ReturnType<typeof setTimeout>;
  const arm = (delayMs: number) => {
    const dueMs = performance.now() + delayMs;
    timer = setTimeout(() => (performance.now() - dueMs > LATE_MS ? arm(LATE_MS) : callback()), delayMs);
  };
  arm(ms);
  return () => clearTimeout(timer);
}
