import { deviceMs, sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { restoreCheckName } from '#src/core/names/kv-prefixes.ts';
import { restoringLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';

/** Delay, so that the user's requests come first. */
export const FIRST_MS = 60_000;
/** The delay when the last check was long ago, for people who never stay for a minute. */
const OVERDUE_FIRST_MS = 15_000;
const OVERDUE_MS = 86_400_000;
const SHORTEST_MS = 30_000;
/** Maximum delay, because the device's clock can be changed and computers sleep. */
const LONGEST_MS = 1_200_000;

/**
 * Runs a recurring check while the page is open. Only one tab does it; when that is closed, the next one continues.
 * `check` resolves to the time of the next check, in device time. `isOverdue`: the last check before this visit was long
 * ago.
 */
export function checkInOneTab(
  name: string,
  check: (signal: AbortSignal, isOverdue: boolean) => Promise<number>,
): Release {
  const controller = new AbortController();
  const { signal } = controller;
  void withTabLock(restoringLock(name), async () => {
    const noteCheck = () => void writeFolded(restoreCheckName(name), deviceMs());
    const lastMs = await readFolded<number>(restoreCheckName(name)).catch(() => undefined);
    // A new device has much to load first.
    if (lastMs === undefined) noteCheck();
    const isOverdue = Math.abs(deviceMs() - (lastMs ?? deviceMs())) > OVERDUE_MS;
    let waitMs = isOverdue ? OVERDUE_FIRST_MS : FIRST_MS;
    while (!signal.aborted) {
      await sleep(waitMs * (1 + Math.random() / 2), signal);
      if (signal.aborted) return;
      const nextMs = await check(signal, isOverdue).catch(() => deviceMs() + FIRST_MS); // The next round tries again.
      // If there is more to do soon, the next visit may have to do it.
      if (nextMs > deviceMs() + FIRST_MS) noteCheck();
      waitMs = Math.min(LONGEST_MS, Math.max(SHORTEST_MS, nextMs - deviceMs()));
    }
  });
  return () => controller.abort();
}
