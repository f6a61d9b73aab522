// Notifications of a program that is open: wanted on this device unless somebody has turned notifications off.
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { FOREGROUND_INTENT_KEY, PUSH_INTENT_KEY } from '#src/core/names/storage-keys.ts';

export const isNotificationApiAvailable = (): boolean => typeof window !== 'undefined' && 'Notification' in window;

export const notificationPermission = (): NotificationPermission =>
  isNotificationApiAvailable() ? Notification.permission : 'default';

/** Whoever wants no push and has never been asked about open pages wants silence. */
export const readForegroundIntent = (): boolean =>
  (readLocal(FOREGROUND_INTENT_KEY) ?? readLocal(PUSH_INTENT_KEY) ?? 'true') === 'true';

export const writeForegroundIntent = (isOn: boolean): void => void writeLocal(FOREGROUND_INTENT_KEY, String(isOn));

export const foregroundNotificationsEnabled = (): boolean =>
  readForegroundIntent() && notificationPermission() === 'granted';

/** Turns them on, and asks for the permission if that is still open. Resolves to whether they may be shown. */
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
