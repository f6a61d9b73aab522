// While this entry exists, the service worker doesn't notify. A push can start the worker at any time, even after a
// logout.
import { pushStateDelete, pushStatePut } from '#src/core/store/push-state.ts';

export const WORKER_DISABLED = 'disabled';

export const markWebPushDisabled = (): Promise<void> => quietly(pushStatePut(WORKER_DISABLED, true));
const clearWebPushDisabled = (): Promise<void> => quietly(pushStateDelete(WORKER_DISABLED));

/** Lets the worker notify. Resolves to false if a newer request has replaced this one. */
export async function enableWorker(isCurrent: () => boolean): Promise<boolean> {
  await clearWebPushDisabled();
  if (isCurrent()) return true;
  await markWebPushDisabled();
  return false;
}

/** Without the database, the worker has no policy and doesn't notify anyway. */
const quietly = (change: Promise<void>): Promise<void> => change.catch(() => {});
