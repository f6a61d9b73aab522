// Copies of the stored entries that neither relays nor other devices have. If the browser deletes the database because
// the disk is full, an open page stores them again.
import { getActivePubkey } from '../config/active-account.ts';
import { readLocal, writeLocal } from '../local-storage.ts';
import {
  AWAITED_INBOXES_PREFIX,
  CHANNEL_MOVES_PREFIX,
  CHANNEL_OUTBOX_PREFIX,
  CHANNEL_REKEYS_PREFIX,
  DATABASE_ID_KEY,
  DM_OUTBOX_PREFIX,
  DRAFT_PREFIX,
  GUESTBOOK_JOIN_PREFIX,
  LEGACY_DM_OUTBOX_PREFIX,
  MADE_CHANGES,
  MINTED_KEYS_PREFIX,
  NEW_GROUPS_PREFIX,
  OUTBOX_KEY_PREFIX,
  RANKED_SWITCH_PREFIX,
  READ_CUTS_PREFIX,
  REFOUNDINGS_PREFIX,
  SCRUBS_PREFIX,
  SETTLE_JOURNALS,
  SETTLE_MARKS_PREFIX,
  foldedKey,
  localBlocksName,
  longFollowListName,
  pendingJoinsKey,
} from '../names/kv-prefixes.ts';
import { LAST_DATABASE_KEY, LOCKED_LOGIN_KEY, LOGIN_KEY } from '../names/storage-keys.ts';
import { restoreVaultKey } from '../vault/restore-vault-key.ts';
import type { Copy } from './early-changes.ts';
import { keepExisting, type SharedConnection } from './idb.ts';
import { IndexedDBKvStore, KV } from './indexed-db-kv-store.ts';
import { getLocalDb } from './local-db.ts';
import { isDatabaseLost, setDatabaseLost } from './new-database.ts';
import { nextTask } from './next-task.ts';

/** Entries that neither relays nor other devices have. They must be few, because each page has a copy in memory. */
const ONLY_HERE_PREFIXES: readonly string[] = [
  DRAFT_PREFIX,
  // Messages and signed changes that are still to be sent.
  CHANNEL_OUTBOX_PREFIX,
  DM_OUTBOX_PREFIX,
  LEGACY_DM_OUTBOX_PREFIX,
  AWAITED_INBOXES_PREFIX,
  OUTBOX_KEY_PREFIX,
  // Messages that are still to be deleted from relays. The device has already forgotten them.
  SCRUBS_PREFIX,
  // Bans and changes of keys in progress, with the new keys, which must be the same for every attempt.
  READ_CUTS_PREFIX,
  CHANNEL_REKEYS_PREFIX,
  REFOUNDINGS_PREFIX,
  MINTED_KEYS_PREFIX,
  foldedKey(SETTLE_JOURNALS),
  SETTLE_MARKS_PREFIX,
  // Changes that are still to be published.
  RANKED_SWITCH_PREFIX,
  GUESTBOOK_JOIN_PREFIX,
  pendingJoinsKey(''),
  foldedKey(localBlocksName('')),
  foldedKey(MADE_CHANGES),
  foldedKey(longFollowListName('')),
  NEW_GROUPS_PREFIX,
  CHANNEL_MOVES_PREFIX,
];

const RETRY_MS = 1_000;

/**
 * Only browsers delete databases by themselves, so the shells' databases need no copies. Resolves to whether the browser
 * has deleted what earlier pages had stored; true only once.
 */
export async function keepEntriesOnlyHere(): Promise<boolean> {
  const { kv } = getLocalDb();
  if (!(kv instanceof IndexedDBKvStore)) return false;
  // The databases may have been deleted while the page was still loading.
  if (isLoginKept()) void restoreVaultKey();
  return isReplacement(await new EntriesOnlyHere(kv).load(kv));
}

export class EntriesOnlyHere {
  readonly #copies = new Map<string, Copy>();
  readonly #connection: SharedConnection;
  /** All tabs that use this database know it. A tab that restores the database extends it. Undefined until `load`. */
  #databaseId: string | undefined;

  constructor(kv: IndexedDBKvStore) {
    const { connection, early } = kv.attach(this);
    this.#connection = connection;
    for (const [key, { value, isUnsaved }] of early) this.note(key, value, isUnsaved);
    early.clear();
    kv.watch('', (keys) => void this.#readAgain(keys, kv));
  }

  /** Call it for each change by this page. `value` is undefined for deleted entries. */
  note(key: string, value: unknown, isUnsaved = false): void {
    if (isOnlyHere(key)) this.#copies.set(key, { value, isUnsaved });
  }

  /**
   * For entries that other tabs have changed. Until they have been read, the copies don't count: a page that was frozen
   * must not restore what another tab has sent meanwhile.
   */
  async #readAgain(keys: readonly string[], kv: IndexedDBKvStore): Promise<void> {
    const reading = keys.filter(isOnlyHere).map(async (key) => {
      const before: Copy = { value: undefined };
      this.#copies.set(key, before);
      const value = await kv.get(key);
      if (this.#copies.get(key) === before) this.#copies.set(key, { value });
    });
    await Promise.all(reading);
  }

  /** Adds what earlier pages have stored. Resolves to the id of the database, if it can be opened. */
  async load(kv: IndexedDBKvStore): Promise<unknown> {
    // If the database was deleted before this code was loaded, its id is unknown, and another one stands for it.
    const isLost = isDatabaseLost();
    if (isLost) this.#databaseId = randomDigits();
    if (isLost || [...this.#copies.values()].some(({ isUnsaved }) => isUnsaved)) {
      this.#restoreAgain();
      this.reopen();
    }
    // As long as it is unknown, the database doesn't count as deleted.
    const databaseId = await kv.update(DATABASE_ID_KEY, (id) => id ?? randomDigits()).catch(() => undefined);
    this.#databaseId ??= databaseId as string | undefined;
    const stored = await Promise.all(ONLY_HERE_PREFIXES.map((prefix) => kv.list({ prefix })));
    for (const { key, value } of stored.flat()) if (!this.#copies.has(key)) this.#copies.set(key, { value });
    return databaseId;
  }

  /**
   * Call it when the browser has closed the connection, as it does when it deletes the database. What a new tab needs is
   * restored immediately.
   */
  reopen(isFirstTry = true): void {
    if (isFirstTry) setDatabaseLost(this.#databaseId !== undefined && isLoginKept()); // Until `restore` knows.
    const tryAgain = () => this.reopen(false);
    nextTask(() => {
      this.#connection.get().catch(({ name }: Error) => {
        if (name === 'InvalidStateError') return; // The page has closed the database itself.
        // Fails once while the browser is still deleting, and as long as the disk is full.
        if (isFirstTry) tryAgain();
        else setTimeout(tryAgain, RETRY_MS);
      });
    });
  }

  /**
   * Call it with the new connection, before anything else uses it. If the database still exists, or another tab has
   * restored it, missing entries were deleted by other tabs, of which a frozen page may not know.
   */
  restore(db: IDBDatabase): void {
    if (!isLoginKept()) return;
    const transaction = db.transaction(KV, 'readwrite');
    const kv = transaction.objectStore(KV);
    const copies = [...this.#copies];
    const stored: IDBRequest<string | undefined> = kv.get(DATABASE_ID_KEY);
    const knownId = this.#databaseId;
    stored.onsuccess = () => {
      const isLost = knownId === undefined || !stored.result?.startsWith(knownId);
      if (knownId !== undefined) {
        setDatabaseLost(stored.result !== knownId);
        if (stored.result === undefined) kv.put(knownId + randomDigits(), DATABASE_ID_KEY);
      }
      for (const [key, { isUnsaved, value }] of copies) {
        if (isUnsaved && value === undefined) kv.delete(key);
        else if (isUnsaved) kv.put(value, key);
        else if (isLost && value !== undefined) kv.add(value, key).onerror = keepExisting;
      }
    };
    // Usually because the disk is full again.
    transaction.onabort = () => setTimeout(() => this.#restoreAgain(), RETRY_MS);
    transaction.oncomplete = () => {
      // From now on, other tabs may change them.
      for (const [key, copy] of copies) {
        if (copy.isUnsaved && this.#copies.get(key) === copy) this.#copies.set(key, { value: copy.value });
      }
    };
    void restoreVaultKey();
  }

  #restoreAgain(): void {
    this.#connection.get().then(
      (db) => this.restore(db),
      () => {},
    );
  }
}

const randomDigits = (): string => crypto.getRandomValues(new Uint32Array(2)).join('');

const isOnlyHere = (key: string): boolean => ONLY_HERE_PREFIXES.some((prefix) => key.startsWith(prefix));

/** Whether the database replaces the one that the last page used. A restored one has the same id with more digits. */
function isReplacement(databaseId: unknown): boolean {
  if (typeof databaseId !== 'string' || !isLoginKept()) return false;
  const last = readLocal(LAST_DATABASE_KEY);
  // If it can't be stored, each page would report the same loss.
  return writeLocal(LAST_DATABASE_KEY, databaseId) && last !== null && !databaseId.startsWith(last);
}

/**
 * A full disk leaves local storage alone. If the login is missing there too, the user has logged out or has deleted the
 * site's data, and nothing may come back.
 */
function isLoginKept(): boolean {
  const account = getActivePubkey();
  // A new tab that can't open the login has moved it.
  const stored = [LOGIN_KEY, LOCKED_LOGIN_KEY].map(readLocal);
  return account !== null && stored.some((logins) => logins?.includes(account));
}
