import { DEFAULT_PUSH_PREFS } from '#src/core/config/app-config.ts';
import type { PushContextValue } from '../types.ts';

const nothing = async () => {};

/** Until there is push, no device can be woken. */
const NO_PUSH: PushContextValue = {
  supported: false,
  ready: false,
  permission: 'default',
  enabled: false,
  busy: false,
  prefs: DEFAULT_PUSH_PREFS,
  enable: nothing,
  disable: nothing,
  setPrefs: nothing,
  retry: () => {},
};

export const useWebPushNotifications = (): PushContextValue => NO_PUSH;
