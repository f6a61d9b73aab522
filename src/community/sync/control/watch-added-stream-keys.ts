import { steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onStreamKeysAdded } from '#src/core/relay/stream-auth.ts';

const DELAY_MS = 2_000;
const INTERVAL_MS = 60_000;

/**
 * Calls `onAdded` after new stream keys were registered, because relays may now return events that they withheld
 * before. Throttled, because keys are added in bursts.
 */
export function watchAddedStreamKeys(onAdded: () => void): Release {
  let lastMs = steadyMs();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const run = () => {
    timer = undefined;
    lastMs = steadyMs();
    onAdded();
  };
  const release = onStreamKeysAdded((_, areLent) => {
    // Code that lends keys reads the events itself.
    if (!areLent) timer ??= setTimeout(run, Math.max(DELAY_MS, lastMs + INTERVAL_MS - steadyMs()));
  });
  return () => {
    release();
    clearTimeout(timer);
  };
}
