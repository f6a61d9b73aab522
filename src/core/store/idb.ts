// IndexedDB with promises. Our connections never block another tab.

export const hasIndexedDb = (): boolean => typeof indexedDB !== 'undefined' && indexedDB !== null;

export function requested<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** Settles with the whole transaction, so after a resolved write the data is stored. */
export function committed(transaction: IDBTransaction): Promise<void> {
  const done = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () =>
      reject(transaction.error ?? new DOMException('The transaction was aborted', 'AbortError'));
  });
  // The caller may get the error from one of its requests first, and then never await this promise.
  done.catch(() => {});
  return done;
}

/** `upgrade` must expect that parts of the layout already exist. A database of a newer build is opened as it is. */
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

/** Error handler for `add`: existing records stay, and the transaction goes on. */
export function keepExisting(event: Event): void {
  if ((event.target as IDBRequest).error?.name !== 'ConstraintError') return;
  event.preventDefault();
  event.stopPropagation();
}

/**
 * The page's shared connection to one database. It is opened on first use, and closed as soon as another connection
 * must change or delete the database.
 */
export class SharedConnection {
  readonly #open: () => Promise<IDBDatabase>;
  #connection: Promise<IDBDatabase> | undefined;
  #ended = false;

  constructor(open: () => Promise<IDBDatabase>) {
    this.#open = open;
  }

  /** Rejects once the database was deleted, because opening it would recreate it empty. */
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

  /** Permanently. Transactions that have begun still finish. */
  close(): void {
    this.#ended = true;
    this.#connection?.then((db) => db.close()).catch(() => {});
    this.#connection = undefined;
  }
}
