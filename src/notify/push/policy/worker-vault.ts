// Stores data for the service worker. It contains keys, so it is encrypted with a non-extractable key.
import { WORKER_VAULT_DATABASE } from '#src/core/names/databases.ts';
import { committed, openDatabase, requested } from '#src/core/store/idb.ts';
import { pushStateDelete, pushStateGet, pushStatePut } from '#src/core/store/push-state.ts';
import type { WorkerNotes, WorkerNotificationPolicy } from './types.ts';

const STORE = 'keys';
/** The name of both the key and the encrypted policy. */
const POLICY = 'dm-config';
const NOTES = 'worker-notes';
const ALGORITHM = 'AES-GCM';
const IV_BYTES = 12;

/** Returns whether it was stored. */
export async function storeWorkerPolicy(policy: WorkerNotificationPolicy, notes: WorkerNotes): Promise<boolean> {
  try {
    const key = (await readKey()) ?? (await createKey());
    await pushStatePut(NOTES, await seal(key, notes));
    await pushStatePut(POLICY, await seal(key, policy));
    return true;
  } catch {
    return false;
  }
}

/** Also deletes the key, so that the data can't be decrypted even if deleting it fails. */
export async function clearWorkerPolicy(): Promise<void> {
  await Promise.allSettled([
    pushStateDelete(POLICY),
    pushStateDelete(NOTES),
    inKeyStore((store) => store.delete(POLICY)),
  ]);
}

export interface WorkerKnowledge {
  readonly policy: WorkerNotificationPolicy;
  readonly notes: WorkerNotes;
}

/** For the worker. `undefined` when no account wants notifications, or when its data can't be decrypted. */
export async function readWorkerPolicy(): Promise<WorkerKnowledge | undefined> {
  const [key, policy, notes] = await Promise.all([readKey(), pushStateGet(POLICY), pushStateGet(NOTES)]);
  if (!key || !(policy instanceof Uint8Array) || !(notes instanceof Uint8Array)) return undefined;
  return {
    policy: (await open(key, policy)) as WorkerNotificationPolicy,
    notes: (await open(key, notes)) as WorkerNotes,
  };
}

async function seal(key: CryptoKey, value: unknown): Promise<Uint8Array> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
  const text = new TextEncoder().encode(JSON.stringify(value));
  const ciphertext = new Uint8Array(await crypto.subtle.encrypt({ name: ALGORITHM, iv }, key, text));
  const sealed = new Uint8Array(IV_BYTES + ciphertext.length);
  sealed.set(iv);
  sealed.set(ciphertext, IV_BYTES);
  return sealed;
}

async function open(key: CryptoKey, sealed: Uint8Array): Promise<unknown> {
  const bytes = new Uint8Array(sealed);
  const algorithm = { name: ALGORITHM, iv: bytes.subarray(0, IV_BYTES) };
  return JSON.parse(new TextDecoder().decode(await crypto.subtle.decrypt(algorithm, key, bytes.subarray(IV_BYTES))));
}

const readKey = (): Promise<CryptoKey | undefined> => inKeyStore<CryptoKey | undefined>((store) => store.get(POLICY));

/** Another tab may do the same at this moment. Both then use the stored key. */
async function createKey(): Promise<CryptoKey> {
  const key = await crypto.subtle.generateKey({ name: ALGORITHM, length: 256 }, false, ['encrypt', 'decrypt']);
  await inKeyStore((store) => store.add(key, POLICY)).catch(() => {}); // Another tab has stored one.
  const kept = await readKey();
  if (!kept) throw new Error('The key for the service worker could not be stored');
  return kept;
}

/** Opens the database for one request only, so that no tab blocks a wipe. */
async function inKeyStore<Result>(action: (store: IDBObjectStore) => IDBRequest<Result>): Promise<Result> {
  const db = await openDatabase(WORKER_VAULT_DATABASE, 1, (created) => {
    if (!created.objectStoreNames.contains(STORE)) created.createObjectStore(STORE);
  });
  try {
    const transaction = db.transaction(STORE, 'readwrite');
    const [result] = await Promise.all([requested(action(transaction.objectStore(STORE))), committed(transaction)]);
    return result;
  } finally {
    db.close();
  }
}
