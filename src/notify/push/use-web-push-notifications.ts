// Push as the settings and the first questions see it. The session comes with the rest of the page, so until then all is
// still being prepared.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/store/listeners.ts';
import { usePushPrefs } from '../foreground/use-push-prefs.ts';
import type { PushContextValue } from '../types.ts';

/** Without what the account's settings say. */
export type PublishedPush = Omit<PushContextValue, 'prefs' | 'setPrefs'>;

const nothing = async () => {};

const PREPARING: PublishedPush = {
  supported: true,
  ready: false,
  permission: 'default',
  enabled: false,
  busy: true,
  enable: nothing,
  disable: nothing,
  retry: () => {},
};

let published = PREPARING;
const changes = new Listeners();
const subscribe = (listener: () => void): Release => changes.subscribe(listener);

/** From the one session of the page, until the release. */
export function publishPush(next: PublishedPush): Release {
  published = next;
  changes.notify();
  return () => {
    if (published !== next) return;
    published = PREPARING;
    changes.notify();
  };
}

export function useWebPushNotifications(): PushContextValue {
  const push = useSyncExternalStore(subscribe, () => published);
  const { prefs, setPrefs } = usePushPrefs();
  return { ...push, prefs, setPrefs: async (next) => setPrefs(next) };
}
