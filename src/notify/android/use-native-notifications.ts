import { useState, useSyncExternalStore } from 'react';
import { isAndroid } from '#src/core/config/platform.ts';
import { usePushPrefs } from '../foreground/use-push-prefs.ts';
import type { NativeNotifications } from '../settings/native-notifications.ts';
import {
  getNativeEnablement,
  onNativeEnablementChange,
  requestNativeNotifications,
  setNativeEnablement,
  writeNativeNotificationIntent,
} from './native-enablement.ts';
import { getNativeHealth, onNativeHealthChange, readNativeHealth } from './native-health.ts';
import { sendNativeConfig, stoppedConfig } from './send-native-config.ts';
import { notificationService } from './service-plugin.ts';

/** The state of the Android app's service, for the settings page. Unsupported on other platforms. */
export function useNativeNotifications(): NativeNotifications {
  const { prefs, setPrefs } = usePushPrefs();
  const enablement = useSyncExternalStore(onNativeEnablementChange, getNativeEnablement);
  const health = useSyncExternalStore(onNativeHealthChange, getNativeHealth);
  const [busy, setBusy] = useState(false);
  const supported = isAndroid();
  const whileBusy = async (work: () => Promise<unknown>) => {
    if (!supported) return;
    setBusy(true);
    await work().finally(() => setBusy(false));
  };
  return {
    supported,
    enabled: enablement === 'enabled',
    busy,
    prefs,
    health,
    refreshHealth: readNativeHealth,
    openSettings: (channel) => notificationService.openNotificationSettings(channel ? { channel } : {}),
    enable: () => whileBusy(requestNativeNotifications),
    disable: () =>
      whileBusy(async () => {
        writeNativeNotificationIntent(false);
        setNativeEnablement('disabled');
        await sendNativeConfig(stoppedConfig());
      }),
    setPrefs: async (next) => setPrefs(next),
  };
}
