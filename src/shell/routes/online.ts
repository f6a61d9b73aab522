import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

/** False only when the platform says that the device is offline. */
export const isOnline = (): boolean => typeof navigator === 'undefined' || navigator.onLine !== false;

/** Resolves with the next change from offline to online. */
export const nextOnline = (): Promise<unknown> =>
  new Promise((resolve) => window.addEventListener('online', resolve, { once: true }));

export const useOnline = (): boolean => useSyncExternalStore(subscribe, isOnline, () => true);

function subscribe(listener: () => void): Release {
  window.addEventListener('online', listener);
  window.addEventListener('offline', listener);
  return () => {
    window.removeEventListener('online', listener);
    window.removeEventListener('offline', listener);
  };
}
