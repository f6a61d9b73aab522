import { DEFAULT_PUSH_PREFS } from '#src/core/config/app-config.ts';
import type { NativeNotifications } from '../settings/native-notifications.ts';

const nothing = async () => {};

/** Until the program speaks with the Android app's service, there is none. */
const NO_SERVICE: NativeNotifications = {
  supported: false,
  enabled: false,
  busy: false,
  prefs: DEFAULT_PUSH_PREFS,
  refreshHealth: nothing,
  openSettings: nothing,
  enable: nothing,
  disable: nothing,
  setPrefs: nothing,
};

export const useNativeNotifications = (): NativeNotifications => NO_SERVICE;
