import { every } from '../clock.ts';
import type { Release } from '../contracts/release.ts';
import { RELAY_CLOCK_RESYNC_MS, syncRelayClock } from '../relay/relay-clock.ts';

const FIRST_SYNC_MS = 5_000;

/** Keeps the program's clock with that of the relays. */
export function watchRelayClock(relays: readonly string[]): Release {
  const sync = () => void syncRelayClock(relays);
  const first = setTimeout(sync, FIRST_SYNC_MS);
  const stop = every(RELAY_CLOCK_RESYNC_MS, sync);
  return () => {
    clearTimeout(first);
    stop();
  };
}
