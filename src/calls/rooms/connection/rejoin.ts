// The media client itself brings back a connection that was lost for some seconds. After that this does, for some
// minutes more: through a lift, or until a server runs again.
import { DisconnectReason } from 'livekit-client';
import { sleep, steadyMs } from '#src/core/clock.ts';

const REJOIN_WINDOW_MS = 180_000;
const REJOIN_WAITS_MS = [1_000, 2_000, 4_000, 8_000];
const LONGEST_WAIT_MS = 10_000;
const OFFLINE_WAIT_MS = 10_000;

/** Somebody has ended it, so it stays ended. */
const NO_REJOIN_REASONS: ReadonlySet<DisconnectReason> = new Set([
  DisconnectReason.CLIENT_INITIATED,
  DisconnectReason.DUPLICATE_IDENTITY,
  DisconnectReason.PARTICIPANT_REMOVED,
  DisconnectReason.ROOM_DELETED,
  DisconnectReason.ROOM_CLOSED,
  DisconnectReason.USER_REJECTED,
  DisconnectReason.USER_UNAVAILABLE,
]);

export const isRejoinableDisconnect = (reason?: DisconnectReason): boolean =>
  reason === undefined || !NO_REJOIN_REASONS.has(reason);

/** Tries until it succeeds. False when it was ended, or has tried for long enough. */
export async function keepRejoining(
  connect: (attempt: number) => Promise<void>,
  signal: AbortSignal,
): Promise<boolean> {
  const deadlineMs = steadyMs() + REJOIN_WINDOW_MS;
  for (let pass = 0; !signal.aborted && steadyMs() < deadlineMs; pass++) {
    if (!navigator.onLine) {
      await waitForOnline(signal);
      continue;
    }
    try {
      await connect(pass);
      return !signal.aborted;
    } catch (error) {
      console.warn('voice: rejoin attempt failed', { attempt: pass, error });
      await sleep(REJOIN_WAITS_MS[pass] ?? LONGEST_WAIT_MS, signal);
    }
  }
  return false;
}

/** Browsers don't always say so, so it doesn't wait for ever. */
async function waitForOnline(signal: AbortSignal): Promise<void> {
  const waited = new AbortController();
  const done = () => waited.abort();
  addEventListener('online', done, { signal: waited.signal });
  await sleep(OFFLINE_WAIT_MS, AbortSignal.any([signal, waited.signal]));
  done();
}
