// What the page leaves for its service worker. It holds keys, so it is sealed, with a key that no script can read out.
import { WORKER_VAULT_DATABASE } from '#src/core/names/databases.ts';
import { committed, openDatabase, requested } from '#src/core/store/idb.ts';
import { pushStateDelete, pushStateGet, pushStatePut } from '#src/core/store/push-state.ts';
import type { WorkerNotes, WorkerNotificationPolicy } from './types.ts';

const STORE = 'keys';
/** Names the key, and what is sealed with it. */
const POLICY = 'dm-config';
const NOTES = 'worker-notes';
const ALGORITHM = 'AES-GCM';
const IV_BYTES = 12;

/** Whether it was stored. */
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

/** Without the key, what was sealed with it can't be opened, whatever else goes wrong. */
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

/** For the worker. Nothing when no account wants to be notified, or when what it has left can't be opened. */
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

/** Another tab may do the same at this moment. Both then use the one that is stored. */
async function createKey(): Promise<CryptoKey> {
  const key = await crypto.subtle.generateKey({ name: ALGORITHM, length: 256 }, false, ['encrypt', 'decrypt']);
  await inKeyStore((store) => store.add(key, POLICY)).catch(() => {}); // There is one.
  const kept = await readKey();
  if (!kept) throw new Error('The key for the service worker could not be stored');
  return kept;
}

/** Opens the database for one request only, so that no tab stands in the way of a wipe. */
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
