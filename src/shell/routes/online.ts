import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

/** False only if the platform reports that the device is offline. */
export const isOnline = (): boolean => typeof navigator === 'undefined' || navigator.onLine !== false;

/** Resolves when the device next comes online. */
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
