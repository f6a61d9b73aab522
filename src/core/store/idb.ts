// The browser's database as promises. A connection of ours never stands in the way of another tab.

/** True when this environment has a database at all. */
export const hasIndexedDb = (): boolean => typeof indexedDB !== 'undefined' && indexedDB !== null;

export function requested<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** Settles with the whole transaction, so a resolved write is a stored one. */
export function committed(transaction: IDBTransaction): Promise<void> {
  const done = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () =>
      reject(transaction.error ?? new DOMException('The transaction was aborted', 'AbortError'));
  });
  // A caller may hear of the failure from one of its requests first, and never come to wait for this.
  done.catch(() => {});
  return done;
}

/** `upgrade` may find any part of the layout in place. A database of a newer build opens as it is. */
export async function openDatabase(
  name: string,
  version: number,
  upgrade: (db: IDBDatabase, transaction: IDBTransaction) => void,
): Promise<IDBDatabase> {
  if (!hasIndexedDb()) throw new Error('IndexedDB unavailable');
  const request = indexedDB.open(name, version);
  request.onupgradeneeded = () => {
    if (request.transaction) upgrade(request.result, request.transaction);
  };
  const db = await requested(request).catch((error: DOMException | null) => {
    if (error?.name !== 'VersionError') throw error;
    return requested(indexedDB.open(name));
  });
  db.onversionchange = () => db.close();
  return db;
}

/** Error handler of an `add`: what the store holds already stays, and the transaction goes on. */
export function keepExisting(event: Event): void {
  if ((event.target as IDBRequest).error?.name !== 'ConstraintError') return;
  event.preventDefault();
  event.stopPropagation();
}

/** One database of this page: opened at the first use, closed as soon as another connection must change or delete it. */
export class SharedConnection {
  readonly #open: () => Promise<IDBDatabase>;
  #connection: Promise<IDBDatabase> | undefined;
  #ended = false;

  constructor(open: () => Promise<IDBDatabase>) {
    this.#open = open;
  }

  /** Fails once the database was deleted: opening it again would bring it back empty. */
  get(): Promise<IDBDatabase> {
    if (this.#ended) return Promise.reject(new DOMException('The database is closed', 'InvalidStateError'));
    if (this.#connection) return this.#connection;
    const connection = this.#open().then((db) => {
      const forget = () => {
        if (this.#connection === connection) this.#connection = undefined;
      };
      db.onversionchange = (event) => {
        if (event.newVersion === null) this.#ended = true;
        forget();
        db.close();
      };
      db.onclose = forget;
      if (this.#ended) db.close();
      return db;
    });
    this.#connection = connection;
    connection.catch(() => {
      if (this.#connection === connection) this.#connection = undefined;
    });
    return connection;
  }

  /** For good. Transactions that have begun still finish. */
  close(): void {
    this.#ended = true;
    this.#connection?.then((db) => db.close()).catch(() => {});
    this.#connection = undefined;
  }
}
