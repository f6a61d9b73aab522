// Browsers may empty their databases and leave the login. Then everything has to be fetched as on a new device.
import type { Release } from '../contracts/release.ts';
import { LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY } from '../names/kv-prefixes.ts';
import { Listeners } from '../listeners.ts';

let isNew = false;
const changes = new Listeners();

/** Whether there was none when this page opened the device database; false as long as nobody knows. */
export const isDatabaseNew = (): boolean => isNew;
export const onDatabaseCreated = (listener: () => void): Release => changes.subscribe(listener);

/** Older builds have left nothing in it, and whatever comes is of this one. */
export function markNewDatabase(kv: IDBObjectStore): void {
  kv.put(LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY);
  isNew = true;
  changes.notify();
}
