import { sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { callRingLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { isPageInUse } from '#src/core/wire/active-rooms.ts';
import { RING_MS } from '#src/dm/calls/call-notification.ts';

/** By then, the tab that the user is looking at has begun to ring. */
const IN_USE_FIRST_MS = 750;

/** All open tabs receive a call, but only one rings. When that one is closed, the next one continues. */
export function ringInOneTab(callId: string, startRinging: () => Release): Release {
  let isOver = false;
  let end = () => {};
  const ring = async () => {
    if (isOver) return;
    const stop = startRinging();
    await new Promise<void>((resolve) => {
      end = () => {
        stop();
        resolve();
      };
    });
    // Other tabs take a free lock for that of a closed tab, and would begin to ring although the call is over.
    await sleep(RING_MS);
  };
  sleep(isPageInUse() ? 0 : IN_USE_FIRST_MS)
    .then(() => withTabLock(callRingLock(callId), ring))
    .catch(() => {}); // The page is closing.
  return () => {
    isOver = true;
    end();
  };
}
