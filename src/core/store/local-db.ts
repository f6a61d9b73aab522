// The device database: the shell's own if there is one, otherwise the browser's.
import { sleep } from '../clock.ts';
import type { SarvikDB } from '../contracts/store.ts';
import { isAndroid, isIos } from '../config/platform.ts';
import { getDesktopShell } from '../desktop/desktop-shell.ts';
import { isNativePluginAvailable } from '../native/native-plugin.ts';
import { deleteDatabases, finishOwedDeletions, LONGEST_WAIT_MS } from './delete-databases.ts';
import { hasIndexedDb } from './idb.ts';
import { IndexedDBSarvikDB } from './indexed-db-sarvik-db.ts';
import type { NativeSarvikDB } from './native-sarvik-db.ts';
import { DATABASE_PLUGIN, DATABASE_PREFIX, KV_DATABASE, tenantDatabaseName } from '../names/databases.ts';
import { markNewDatabase } from './new-database.ts';
import { STORE_TENANTS } from './tenants.ts';

let database: SarvikDB | undefined;
let openShellDatabase: (() => NativeSarvikDB) | undefined;

/** Must finish before anything reads or writes the device database. Only the shells have to wait for it. */
export async function loadShellDatabase(): Promise<void> {
  if (!isInPhoneShell() && !isInDesktopShell()) return;
  const [{ NativeSarvikDB: ShellDatabase }, { desktopDbBridge, phoneDbBridge }] = await Promise.all([
    import('./native-sarvik-db.ts'),
    import('./sarvik-db-bridge.ts'),
  ]);
  openShellDatabase = () => new ShellDatabase(isInPhoneShell() ? phoneDbBridge() : desktopDbBridge());
}

const isInPhoneShell = (): boolean => (isAndroid() || isIos()) && isNativePluginAvailable(DATABASE_PLUGIN);
const isInDesktopShell = (): boolean => getDesktopShell()?.sarvikDb?.available === true;

/** Opened by the first call, and kept until the device is wiped. */
export const getLocalDb = (): SarvikDB => (database ??= openLocalDb());

function openLocalDb(): SarvikDB {
  if (openShellDatabase) return openShellDatabase();
  // Data written to the browser's database here would never be found again.
  if (isInPhoneShell() || isInDesktopShell()) throw new Error('The database of the shell has not been loaded');
  // Browsers handle requests for a database in order, so if this one was still to be deleted, it opens empty.
  finishOwedDeletions();
  return new IndexedDBSarvikDB(markNewDatabase);
}

/**
 * Deletes everything in the device database. Never rejects; see `deleteDatabases` for databases that are open
 * elsewhere.
 */
export async function wipeLocalDatabases(): Promise<void> {
  const current = getLocalDb();
  if (!(current instanceof IndexedDBSarvikDB)) return (current as NativeSarvikDB).wipe().catch(() => {});
  // Listing the tenants can hang while a hung tab blocks an earlier deletion.
  const tenants = await Promise.race([current.tenantIds().catch(() => []), sleep(LONGEST_WAIT_MS).then(() => [])]);
  current.close();
  database = undefined;
  if (!hasIndexedDb()) return;
  const names = [...tenants, ...Object.values(STORE_TENANTS)].map(tenantDatabaseName);
  await deleteDatabases([KV_DATABASE, ...names, ...(await listedDatabases())]);
}

async function listedDatabases(): Promise<string[]> {
  try {
    const databases = await indexedDB.databases();
    return databases.flatMap(({ name }) => (name?.startsWith(DATABASE_PREFIX) ? [name] : []));
  } catch {
    return [];
  }
}
