// Determines whether another notifier is active while the page is hidden or closed.
import type { PushServiceSubscription } from './watches/types.ts';

/** An app that embeds the page can provide its own push. */
export interface HostPushApi {
  set(subscriptions: readonly PushServiceSubscription[]): Promise<void>;
  get(): Promise<readonly unknown[]>;
}

export function hostPushApi(): HostPushApi | undefined {
  const push = (globalThis as { napp?: { push?: Partial<HostPushApi> } }).napp?.push;
  return typeof push?.set === 'function' && typeof push.get === 'function' ? (push as HostPushApi) : undefined;
}

export const hasHostPush = (): boolean => hostPushApi() !== undefined;

/** Whether push is registered on this device, by the host app or by the browser. */
export async function hasActivePushSubscription(
  registration: Pick<ServiceWorkerRegistration, 'pushManager'>,
): Promise<boolean> {
  const host = hostPushApi();
  return host ? (await host.get()).length > 0 : (await registration.pushManager.getSubscription()) !== null;
}
