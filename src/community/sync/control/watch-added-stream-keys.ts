import { steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onStreamKeysAdded } from '#src/core/relay/stream-auth.ts';

const DELAY_MS = 2_000;
const INTERVAL_MS = 60_000;

/** What relays have kept back until they saw the keys can be read now. Keys come in bursts, so this waits a little. */
export function watchAddedStreamKeys(onAdded: () => void): Release {
  let lastMs = steadyMs();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const run = () => {
    timer = undefined;
    lastMs = steadyMs();
    onAdded();
  };
  const release = onStreamKeysAdded((_, areLent) => {
    // Whoever has borrowed them reads what they are for.
    if (!areLent) timer ??= setTimeout(run, Math.max(DELAY_MS, lastMs + INTERVAL_MS - steadyMs()));
  });
  return () => {
    release();
    clearTimeout(timer);
  };
}
