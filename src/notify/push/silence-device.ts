// Ends all that this browser does for an account while no page is open. It needs no session: somebody may leave before one
// has begun.
import { isNativePlatform } from '#src/core/config/platform.ts';
import { hostPushApi } from './host-push.ts';
import { clearWorkerPolicy } from './policy/worker-vault.ts';
import { retireWebPushEndpoint } from './sync/web-push-endpoint.ts';
import { markWebPushDisabled } from './sync/worker-switch.ts';

/** From now on nothing notifies here, and nothing that was said before stays. It never fails. */
export async function silenceDevice(): Promise<void> {
  if (isNativePlatform()) return;
  // First of all, or the worker could show one more.
  await markWebPushDisabled();
  await Promise.allSettled([retireSubscription(), hostPushApi()?.set([]), clearWorkerPolicy(), closeNotifications()]);
}

/** An older build may have subscribed where push does not work any more. */
export async function retireSubscription(): Promise<void> {
  const registration = await findRegistration();
  if (await registration?.pushManager?.getSubscription()) await retireWebPushEndpoint(registration);
}

/** They name people and quote messages, and the next one at this device may be somebody else. */
async function closeNotifications(): Promise<void> {
  const registration = await findRegistration();
  for (const notification of (await registration?.getNotifications()) ?? []) notification.close();
}

const findRegistration = async (): Promise<ServiceWorkerRegistration | undefined> =>
  globalThis.navigator?.serviceWorker?.getRegistration();
