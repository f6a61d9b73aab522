// Notifications while the app is open. They are enabled on this device unless the user has turned notifications off.
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { FOREGROUND_INTENT_KEY, PUSH_INTENT_KEY } from '#src/core/names/storage-keys.ts';

export const isNotificationApiAvailable = (): boolean => typeof window !== 'undefined' && 'Notification' in window;

export const notificationPermission = (): NotificationPermission =>
  isNotificationApiAvailable() ? Notification.permission : 'default';

/** Without a choice for open pages, the choice for push applies. */
export const readForegroundIntent = (): boolean =>
  (readLocal(FOREGROUND_INTENT_KEY) ?? readLocal(PUSH_INTENT_KEY) ?? 'true') === 'true';

export const writeForegroundIntent = (isOn: boolean): void => void writeLocal(FOREGROUND_INTENT_KEY, String(isOn));

export const foregroundNotificationsEnabled = (): boolean =>
  readForegroundIntent() && notificationPermission() === 'granted';

/** Enables notifications and asks for permission if that wasn't decided yet. Resolves to whether they may be shown. */
export async function requestForegroundNotifications(): Promise<boolean> {
  if (!isNotificationApiAvailable()) return false;
  writeForegroundIntent(true);
  if (Notification.permission === 'granted') return true;
  try {
    return (await Notification.requestPermission()) === 'granted';
  } catch {
    return false;
  }
}
