// Until a device knows an account's notification settings, it only has the defaults. Notifiers wait for the settings; an
// open page does so only for a while.
import { useSyncExternalStore } from 'react';
import type { AppConfig } from '#src/core/config/app-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { notificationSettingsReadyKey } from '#src/core/names/storage-keys.ts';
import { Listeners } from '#src/core/listeners.ts';

const MARK = '1';

const known = new Set<Pubkey>();
const changes = new Listeners();

/** Call it when the account's settings were adopted, or when it has none. The mark is permanent on this device. */
export function markNotificationSettingsReady(pubkey: Pubkey | undefined): void {
  if (!pubkey || known.has(pubkey)) return;
  known.add(pubkey);
  writeLocal(notificationSettingsReadyKey(pubkey), MARK);
  changes.notify();
}

export function isNotificationSettingsReady(pubkey: Pubkey | undefined): boolean {
  if (!pubkey) return false;
  if (!known.has(pubkey) && readLocal(notificationSettingsReadyKey(pubkey)) === MARK) known.add(pubkey);
  return known.has(pubkey);
}

export const useNotificationSettingsReady = (pubkey: Pubkey | undefined): boolean =>
  useSyncExternalStore(subscribeReady, () => isNotificationSettingsReady(pubkey));

/** Whether this device's settings may be used. If sync is off, there are no others to wait for. */
export const notificationSettingsSettled = (
  isReady: boolean,
  automaticSettingsSync: AppConfig['automaticSettingsSync'] | undefined,
): boolean => isReady || automaticSettingsSync === false;

const subscribeReady = (listener: () => void) => changes.subscribe(listener);
