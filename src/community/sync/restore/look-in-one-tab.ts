import { deviceMs, sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { restoringLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';

/** Everything that somebody waits for comes first. */
export const FIRST_MS = 60_000;
const SHORTEST_MS = 30_000;
/** The device's clock can be set, and computers sleep. */
const LONGEST_MS = 1_200_000;

/**
 * Looks after something for as long as the page is open. One tab does it; when that is closed, the next one goes on. `look`
 * resolves to when there is something to do again, by the device's clock.
 */
export function lookInOneTab(name: string, look: (signal: AbortSignal) => Promise<number>): Release {
  const over = new AbortController();
  const { signal } = over;
  void withTabLock(restoringLock(name), async () => {
    for (let nextMs = deviceMs() + FIRST_MS; !signal.aborted;) {
      const waitMs = Math.min(LONGEST_MS, Math.max(SHORTEST_MS, nextMs - deviceMs()));
      await sleep(waitMs * (1 + Math.random() / 2), signal);
      if (signal.aborted) return;
      nextMs = await look(signal).catch(() => deviceMs() + FIRST_MS); // The next round tries again.
    }
  });
  return () => over.abort();
}
