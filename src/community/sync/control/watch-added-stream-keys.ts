import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onStreamKeysAdded } from '#src/core/relay/stream-auth.ts';

const DELAY_MS = 2_000;
const INTERVAL_MS = 60_000;

/** What relays have kept back until they saw the keys can be read now. Keys come in bursts, so this waits a little. */
export function watchAddedStreamKeys(onAdded: () => void): Release {
  let lastMs = deviceMs();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const run = () => {
    timer = undefined;
    lastMs = deviceMs();
    onAdded();
  };
  const release = onStreamKeysAdded(() => {
    timer ??= setTimeout(run, Math.max(DELAY_MS, lastMs + INTERVAL_MS - deviceMs()));
  });
  return () => {
    release();
    clearTimeout(timer);
  };
}
