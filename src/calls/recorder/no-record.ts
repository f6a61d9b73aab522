// Whether the person lets others record their voice on this device.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { readLocal, watchOtherTabsLocal, writeLocal } from '#src/core/local-storage.ts';
import { NO_RECORD_KEY } from '#src/core/names/storage-keys.ts';

const changes = new Listeners();
/** What the storage refused to keep holds for as long as the page is open. */
let unstored: boolean | undefined;

export const readNoRecord = (): boolean => unstored ?? readLocal(NO_RECORD_KEY) === '1';

export function setNoRecord(isOn: boolean): void {
  unstored = writeLocal(NO_RECORD_KEY, isOn ? '1' : null) ? undefined : isOn;
  changes.notify();
}

export function subscribeNoRecord(listener: () => void): Release {
  const releases = [changes.subscribe(listener), watchOtherTabsLocal(NO_RECORD_KEY, listener)];
  return () => {
    for (const release of releases) release();
  };
}
