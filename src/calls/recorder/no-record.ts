// The device's setting that others must not record the user's voice.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { readLocal, watchOtherTabsLocal, writeLocal } from '#src/core/local-storage.ts';
import { NO_RECORD_KEY } from '#src/core/names/storage-keys.ts';

const changes = new Listeners();
/** The value if it couldn't be stored; it lasts until the page closes. */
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
