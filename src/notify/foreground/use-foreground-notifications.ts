import { useCallback, useEffect, useState } from 'react';
import type { PushPrefs } from '#src/core/config/app-config.ts';
import { savePushPrefs } from '#src/core/config/account-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import {
  isNotificationApiAvailable,
  notificationPermission,
  readForegroundIntent,
  requestForegroundNotifications,
  writeForegroundIntent,
} from './foreground-intent.ts';

/** What the person has chosen for notifications of an open program, and what the browser allows. */
export function useForegroundNotifications() {
  const { updateConfig } = useAppContext();
  const prefs = useSetting('pushPrefs');
  const pubkey = useCurrentUser().user?.pubkey;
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

  const setPrefs = useCallback(
    (pushPrefs: PushPrefs) => {
      savePushPrefs(pushPrefs, pubkey);
      updateConfig((current) => ({ ...current, pushPrefs }));
    },
    [pubkey, updateConfig],
  );

  return {
    apiAvailable: isNotificationApiAvailable(),
    permission,
    intent,
    enabled: intent && permission === 'granted',
    setEnabled,
    prefs,
    setPrefs,
  };
}
