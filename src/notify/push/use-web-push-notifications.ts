// Push for the settings and the onboarding questions. The push session loads later; until then they see `PREPARING`.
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

/** Called by the page's only push session. The value is published until the returned function is called. */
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
