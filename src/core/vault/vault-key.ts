// The key that seals this device's secrets. It lies in the browser's database as a key object that no script can read
// out; in the phone shell its bytes lie in the phone's secure storage instead.
import { base64ToBytes, bytesToBase64 } from '../base64.ts';
import { VAULT_DATABASE } from '../names/databases.ts';
import { VAULT_PHONE_KEY } from '../names/storage-keys.ts';
import { hasSecureStorage, secureStorage } from '../native/secure-storage.ts';
import { VaultError } from './vault-error.ts';

const STORE = 'keys';
const RECORD = 'secrets';
/** Stands in the database for a key that the phone keeps. */
const KEPT_BY_PHONE = 'secure-storage';

const ALGORITHM = 'AES-GCM';
const USAGES: KeyUsage[] = ['encrypt', 'decrypt'];

let loading: Promise<CryptoKey | undefined> | undefined;
let creating: Promise<CryptoKey> | undefined;

/** Makes the key when there is none yet. */
export async function vaultKeyForSealing(): Promise<CryptoKey> {
  const key = await vaultKeyForOpening();
  if (key) return key;
  creating ??= createKey().finally(() => (creating = undefined));
  return creating;
}

/** Nothing when no secret was ever sealed on this device, or when the key was forgotten. */
export function vaultKeyForOpening(): Promise<CryptoKey | undefined> {
  const current = (loading ??= readKey());
  // Neither a failure nor the absence of a key is remembered: another tab may make one, and a phone can be unlocked.
  const forget = () => {
    if (loading === current) loading = undefined;
  };
  current.then((key) => key ?? forget(), forget);
  return current;
}

/** For the wipe at logout: nothing that was sealed can be opened again. */
export async function forgetVaultKey(): Promise<void> {
  loading = undefined;
  // The phone rejects the removal of what it doesn't have.
  if (hasSecureStorage()) await secureStorage.remove({ key: VAULT_PHONE_KEY }).catch(() => {});
  await inKeyStore('readwrite', (store) => store.delete(RECORD));
  loading = undefined; // Someone may have read the key meanwhile.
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
    // The phone doesn't tell "nothing stored" from "can't read now". The record does: a key that exists must not be
    // replaced, or everything sealed with it would be lost.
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
    const key = await crypto.subtle.generateKey({ name: ALGORITHM, length: 256 }, false, USAGES);
    // Two tabs can arrive here together: the first one's key stays, and both read it back.
    await inKeyStore('readwrite', (store) => store.add(key, RECORD)).catch((error: unknown) => {
      if ((error as Error).name !== 'ConstraintError') throw error;
    });
  }
  const key = await vaultKeyForOpening();
  if (!key) throw new VaultError('unavailable', 'the browser did not keep the key of its secrets');
  return key;
}

/** Opens the database for one request only, so that no tab stands in the way of a wipe. */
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
