import { useCallback, useEffect, useState } from 'react';
import {
  isNotificationApiAvailable,
  notificationPermission,
  readForegroundIntent,
  requestForegroundNotifications,
  writeForegroundIntent,
} from './foreground-intent.ts';

/** The user's choice for notifications of the open app, and the browser's permission. */
export function useForegroundNotifications() {
  const [permission, setPermission] = useState(notificationPermission);
  const [intent, setIntent] = useState(readForegroundIntent);

  useEffect(() => {
    if (!isNotificationApiAvailable()) return undefined;
    const readAgain = () => setPermission(notificationPermission());
    readAgain();
    document.addEventListener('visibilitychange', readAgain);
    window.addEventListener('focus', readAgain);
    return () => {
      document.removeEventListener('visibilitychange', readAgain);
      window.removeEventListener('focus', readAgain);
    };
  }, []);

  const setEnabled = useCallback(async (isOn: boolean) => {
    if (isOn) await requestForegroundNotifications();
    else writeForegroundIntent(false);
    setIntent(isOn);
    setPermission(notificationPermission());
  }, []);

  return {
    apiAvailable: isNotificationApiAvailable(),
    permission,
    intent,
    enabled: intent && permission === 'granted',
    setEnabled,
  };
}
