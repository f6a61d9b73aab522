// The key that seals this device's secrets. It is kept in the browser's database as a non-extractable key; in the phone
// shell its bytes are in the phone's secure storage instead.
import { base64ToBytes, bytesToBase64 } from '../base64.ts';
import { VAULT_DATABASE } from '../names/databases.ts';
import { VAULT_PHONE_KEY } from '../names/storage-keys.ts';
import { hasSecureStorage, secureStorage } from '../native/secure-storage.ts';
import { VaultError } from './vault-error.ts';

const STORE = 'keys';
const RECORD = 'secrets';
/** Recorded in the database when the phone keeps the key. */
const KEPT_BY_PHONE = 'secure-storage';

const ALGORITHM = 'AES-GCM';
const USAGES: KeyUsage[] = ['encrypt', 'decrypt'];

let loading: Promise<CryptoKey | undefined> | undefined;
let creating: Promise<CryptoKey> | undefined;

/** Creates the key if there is none. */
export async function vaultKeyForSealing(): Promise<CryptoKey> {
  const key = await vaultKeyForOpening();
  if (key) return key;
  creating ??= createKey().finally(() => (creating = undefined));
  return creating;
}

/** `undefined` when no secret was ever sealed on this device, or when the key was deleted. */
export function vaultKeyForOpening(): Promise<CryptoKey | undefined> {
  const current = (loading ??= readKey());
  // Neither an error nor a missing key is cached: another tab may create the key, and the phone may be unlocked.
  const forget = () => {
    if (loading === current) loading = undefined;
  };
  current.then((key) => key ?? forget(), forget);
  return current;
}

/** The key that this page has in memory. */
export const loadedVaultKey = async (): Promise<CryptoKey | undefined> => loading?.catch(() => undefined);

/** For wiping the device at logout: after this, nothing that was sealed can be opened. */
export async function forgetVaultKey(): Promise<void> {
  loading = undefined;
  // The phone rejects the removal of a missing key.
  if (hasSecureStorage()) await secureStorage.remove({ key: VAULT_PHONE_KEY }).catch(() => {});
  await inKeyStore('readwrite', (store) => store.delete(RECORD));
  loading = undefined; // The key may have been read meanwhile.
}

async function readKey(): Promise<CryptoKey | undefined> {
  const record = await inKeyStore<unknown>('readonly', (store) => store.get(RECORD)).catch((cause: unknown) => {
    // It may work again in a moment, so this says nothing about the key.
    throw new VaultError('unavailable', 'the browser gives no database for the key of its secrets', { cause });
  });
  if (record !== undefined && record !== KEPT_BY_PHONE) return record as CryptoKey;
  if (record === undefined && !hasSecureStorage()) return undefined;
  try {
    const { value } = await secureStorage.get({ key: VAULT_PHONE_KEY });
    const key = await crypto.subtle.importKey('raw', base64ToBytes(value), ALGORITHM, false, USAGES);
    if (record === undefined) await inKeyStore('readwrite', (store) => store.put(KEPT_BY_PHONE, RECORD));
    return key;
  } catch (cause) {
    // The phone doesn't distinguish "nothing stored" from "can't be read now", but the record does. An existing key
    // must not be replaced, or everything sealed with it would be lost.
    if (record === undefined) return undefined;
    throw new VaultError('locked', 'the phone does not give out the key of its secrets now', { cause });
  }
}

async function createKey(): Promise<CryptoKey> {
  if (hasSecureStorage()) {
    const bytes = crypto.getRandomValues(new Uint8Array(32));
    await secureStorage.set({ key: VAULT_PHONE_KEY, value: bytesToBase64(bytes) });
    await inKeyStore('readwrite', (store) => store.put(KEPT_BY_PHONE, RECORD));
  } else {
    await addKey(await crypto.subtle.generateKey({ name: ALGORITHM, length: 256 }, false, USAGES));
  }
  const key = await vaultKeyForOpening();
  if (!key) throw new VaultError('unavailable', 'the browser did not keep the key of its secrets');
  return key;
}

/** Two tabs can get here at the same time. The first tab's key stays, and both read it back. */
export async function addKey(key: CryptoKey): Promise<void> {
  await inKeyStore('readwrite', (store) => store.add(key, RECORD)).catch((error: unknown) => {
    if ((error as Error).name !== 'ConstraintError') throw error;
  });
}

/** Opens the database for one request only, so that no tab blocks a wipe. */
async function inKeyStore<Result>(
  mode: IDBTransactionMode,
  action: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  const database = await openDatabase();
  try {
    return await new Promise<Result>((resolve, reject) => {
      const transaction = database.transaction(STORE, mode);
      const request = action(transaction.objectStore(STORE));
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(request.error ?? transaction.error ?? new Error('aborted'));
    });
  } finally {
    database.close();
  }
}

const openDatabase = (): Promise<IDBDatabase> =>
  new Promise((resolve, reject) => {
    const request = indexedDB.open(VAULT_DATABASE, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('failed'));
  });
