// The media client itself restores connections that were lost for a few seconds. Afterwards this continues for some
// minutes, for instance while the user is in a lift or a server restarts.
import { DisconnectReason } from 'livekit-client';
import { sleep, steadyMs } from '#src/core/clock.ts';

const REJOIN_WINDOW_MS = 180_000;
const REJOIN_WAITS_MS = [1_000, 2_000, 4_000, 8_000];
const LONGEST_WAIT_MS = 10_000;
const OFFLINE_WAIT_MS = 10_000;

/** With these reasons, the connection was ended on purpose. */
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

/** Retries until it succeeds. Returns false if it was aborted or the time limit was reached. */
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

/** Has a time limit because browsers don't always fire the event. */
async function waitForOnline(signal: AbortSignal): Promise<void> {
  const waited = new AbortController();
  const done = () => waited.abort();
  addEventListener('online', done, { signal: waited.signal });
  await sleep(OFFLINE_WAIT_MS, AbortSignal.any([signal, waited.signal]));
  done();
}
