import { deviceMs, sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { restoringLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';

/** Delay, so that the user's requests come first. */
export const FIRST_MS = 60_000;
const SHORTEST_MS = 30_000;
/** Maximum delay, because the device's clock can be changed and computers sleep. */
const LONGEST_MS = 1_200_000;

/**
 * Runs a recurring check while the page is open. Only one tab does it; when that is closed, the next one continues.
 * `check` resolves to the time of the next check, in device time.
 */
export function checkInOneTab(name: string, check: (signal: AbortSignal) => Promise<number>): Release {
  const controller = new AbortController();
  const { signal } = controller;
  void withTabLock(restoringLock(name), async () => {
    for (let nextMs = deviceMs() + FIRST_MS; !signal.aborted;) {
      const waitMs = Math.min(LONGEST_MS, Math.max(SHORTEST_MS, nextMs - deviceMs()));
      await sleep(waitMs * (1 + Math.random() / 2), signal);
      if (signal.aborted) return;
      nextMs = await check(signal).catch(() => deviceMs() + FIRST_MS); // The next round tries again.
    }
  });
  return () => controller.abort();
}
