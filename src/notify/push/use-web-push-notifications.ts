// Push as the settings and the first questions see it. The session comes with the rest of the page, so until then all is
// still being prepared.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { PushContextValue } from '../types.ts';

const nothing = async () => {};

const PREPARING: PushContextValue = {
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
export function publishPush(next: PushContextValue): Release {
  published = next;
  changes.notify();
  return () => {
    if (published !== next) return;
    published = PREPARING;
    changes.notify();
  };
}

export const useWebPushNotifications = (): PushContextValue => useSyncExternalStore(subscribe, () => published);
