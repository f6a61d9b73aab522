// Browsers may delete databases but keep the login. Then everything has to be fetched as on a new device.
import type { Release } from '../contracts/release.ts';
import { LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY } from '../names/kv-prefixes.ts';
import { Listeners } from '../listeners.ts';

let isNew = false;
const changes = new Listeners();

/** Whether the device database didn't exist when this page opened it; false until that is known. */
export const isDatabaseNew = (): boolean => isNew;
export const onDatabaseCreated = (listener: () => void): Release => changes.subscribe(listener);

/** A new database needs no migration, since it only gets data of this build. */
export function markNewDatabase(kv: IDBObjectStore): void {
  kv.put(LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY);
  isNew = true;
  changes.notify();
}
