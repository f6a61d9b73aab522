import { isNotificationApiAvailable } from '../../foreground/foreground-intent.ts';

/** Some browsers only show notifications for push, and reveal the permission nowhere else. */
export async function webPushPermission(
  { pushManager }: Pick<ServiceWorkerRegistration, 'pushManager'>,
  options: PushSubscriptionOptionsInit,
): Promise<NotificationPermission> {
  if (isNotificationApiAvailable()) return Notification.permission;
  if (await pushManager.getSubscription()) return 'granted';
  const state = await pushManager.permissionState?.(options);
  return state === 'granted' || state === 'denied' ? state : 'default';
}
