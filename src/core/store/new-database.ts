// Browsers may delete databases but keep the login, for example when the disk is full. Then everything has to be fetched
// as on a new device, except for what an open page still has.
import type { Release } from '../contracts/release.ts';
import { LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY } from '../names/kv-prefixes.ts';
import { Listeners } from '../listeners.ts';

let isNew = false;
let isLost = false;
const changes = new Listeners();

/** Whether the device database didn't exist when this page opened it; false until that is known. */
export const isDatabaseNew = (): boolean => isNew;
/** Notifies also when the browser has deleted the database of this page, and the page has created it again. */
export const onDatabaseCreated = (listener: () => void): Release => changes.subscribe(listener);

/**
 * A new database needs no migration, since it only gets data of this build. If it replaces one that this page has used,
 * the page goes on with what it has in memory.
 */
export function markNewDatabase(kv: IDBObjectStore, isReplacement: boolean): void {
  kv.put(LOCAL_SCHEMA_VERSION, SCHEMA_VERSION_KEY);
  isNew ||= !isReplacement;
  changes.notify();
}

/**
 * Whether the browser has deleted the database that this page has used. From then on, the page doesn't store how far it
 * has read relays. Otherwise the next page would never fetch what was deleted.
 */
export const isDatabaseLost = (): boolean => isLost;
export const setDatabaseLost = (value: boolean): void => void (isLost = value);
