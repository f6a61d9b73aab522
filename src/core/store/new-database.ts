// Browsers may delete databases but keep the login, for example when the disk is full. Then everything has to be fetched
// as on a new device, except for what an open page still has.
import type { Release } from '../contracts/release.ts';
import { readLocal } from '../local-storage.ts';
import { ACTIVE_PUBKEY_KEY } from '../names/storage-keys.ts';
import { LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY } from '../names/kv-prefixes.ts';
import { Listeners } from '../listeners.ts';

let isNew = false;
const changes = new Listeners();

/** Whether the device database didn't exist when this page opened it; false until that is known. */
export const isDatabaseNew = (): boolean => isNew;
export const onDatabaseCreated = (listener: () => void): Release => changes.subscribe(listener);

const reopenings = new Listeners<[kv: IDBObjectStore]>();

/**
 * Notifies when the page has lost its connection to the device database and has a new one, before anything else uses
 * it. By then, this or another tab may have created the database anew.
 */
export const onDatabaseReopened = (listener: (kv: IDBObjectStore) => void): Release => reopenings.subscribe(listener);
export function announceReopening(kv: IDBObjectStore): void {
  // A full disk leaves local storage alone. If that is empty too, the user has deleted the site's data.
  if (readLocal(ACTIVE_PUBKEY_KEY) !== null) reopenings.notify(kv);
}

/** A new database needs no migration, since it only gets data of this build. */
export function markNewDatabase(kv: IDBObjectStore): void {
  kv.put(LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY);
  isNew = true;
  changes.notify();
}
