// Ends everything that this browser does for an account while no page is open. It needs no session, because the user
// may leave before one has started.
import { isNativePlatform } from '#src/core/config/platform.ts';
import { hostPushApi } from './host-push.ts';
import { clearWorkerPolicy } from './policy/worker-vault.ts';
import { retireWebPushEndpoint } from './sync/web-push-endpoint.ts';
import { markWebPushDisabled } from './sync/worker-switch.ts';

/** Stops all notifications on this device and closes existing ones. Never rejects. */
export async function silenceDevice(): Promise<void> {
  if (isNativePlatform()) return;
  // First of all, so that the worker doesn't show another one.
  await markWebPushDisabled();
  await Promise.allSettled([retireSubscription(), hostPushApi()?.set([]), clearWorkerPolicy(), closeNotifications()]);
}

/** An older build may have subscribed in a browser where push no longer works. */
export async function retireSubscription(): Promise<void> {
  const registration = await findRegistration();
  if (await registration?.pushManager?.getSubscription()) await retireWebPushEndpoint(registration);
}

/** They contain names and messages, and another person may use this device next. */
async function closeNotifications(): Promise<void> {
  const registration = await findRegistration();
  for (const notification of (await registration?.getNotifications()) ?? []) notification.close();
}

const findRegistration = async (): Promise<ServiceWorkerRegistration | undefined> =>
  globalThis.navigator?.serviceWorker?.getRegistration();
