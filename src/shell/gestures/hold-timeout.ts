import type { Release } from '#src/core/contracts/release.ts';

const LATE_MS = 50;

/**
 * A timer for long presses. If it fires late, the page was blocked and the finger may have lifted meanwhile, so pending
 * input events are processed first and can still cancel it.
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
