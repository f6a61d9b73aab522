import { vi } from 'vitest';

interface Timer {
  readonly atMs: number;
  readonly action: () => void;
}

/**
 * For tests that cover weeks with thousands of timers. The clock stands still while anything is running, and then jumps
 * to the next timer.
 */
export async function inFastTime<Result>(startMs: number, work: () => Promise<Result>): Promise<Result> {
  const timers = new Map<number, Timer>();
  let nowMs = startMs;
  let count = 0;
  vi.spyOn(Date, 'now').mockImplementation(() => nowMs);
  vi.stubGlobal('setTimeout', (action: () => void, ms = 0) => {
    timers.set(++count, { atMs: nowMs + ms, action });
    return count;
  });
  vi.stubGlobal('clearTimeout', (id: number) => void timers.delete(id));
  // The browser's locks would take real time.
  vi.stubGlobal('navigator', {});
  try {
    let isDone = false;
    const result = work().finally(() => {
      isDone = true;
    });
    result.catch(() => {});
    for (;;) {
      await new Promise((resolve) => setImmediate(resolve));
      if (isDone) return await result;
      const nextMs = Math.min(...Array.from(timers.values(), ({ atMs }) => atMs));
      if (nextMs === Infinity) throw new Error('Everybody waits, and no timer runs.');
      nowMs = Math.max(nowMs, nextMs);
      for (const [id, { atMs, action }] of timers) {
        if (atMs > nowMs || !timers.delete(id)) continue;
        action();
      }
    }
  } finally {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  }
}

/** Pseudorandom numbers, always the same for a seed. */
export function numbersFrom(seed: number): () => number {
  let state = seed + 1;
  const next = () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
  // For all small seeds, the first number is close to zero.
  next();
  return next;
}
