import { vi } from 'vitest';

interface Timer {
  readonly atMs: number;
  readonly action: () => void;
}

/**
 * For tests that live through weeks with thousands of timers: time stands still while anybody has something to do, and
 * leaps to the next timer then. Ends when the work does.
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
  // Locks of the browser would let real time pass.
  vi.stubGlobal('navigator', {});
  try {
    let isOver = false;
    const result = work().finally(() => {
      isOver = true;
    });
    result.catch(() => {});
    for (;;) {
      await new Promise((resolve) => setImmediate(resolve));
      if (isOver) return await result;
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

/** The same numbers for the same seed. */
export function numbersFrom(seed: number): () => number {
  let state = seed + 1;
  const next = () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
  // The first number of every small seed is close to zero.
  next();
  return next;
}
