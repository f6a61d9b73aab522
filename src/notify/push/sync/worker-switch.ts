// The service worker stays silent while this note is there. It can be woken at any moment, also after a logout.
import { pushStateDelete, pushStatePut } from '#src/core/store/push-state.ts';

export const WORKER_DISABLED = 'disabled';

export const markWebPushDisabled = (): Promise<void> => quietly(pushStatePut(WORKER_DISABLED, true));
const clearWebPushDisabled = (): Promise<void> => quietly(pushStateDelete(WORKER_DISABLED));

/** Lets the worker notify, unless something newer was asked for meanwhile. */
export async function enableWorker(isCurrent: () => boolean): Promise<boolean> {
  await clearWebPushDisabled();
  if (isCurrent()) return true;
  await markWebPushDisabled();
  return false;
}

/** Without a database there is nothing that the worker could notify by. */
const quietly = (change: Promise<void>): Promise<void> => change.catch(() => {});
