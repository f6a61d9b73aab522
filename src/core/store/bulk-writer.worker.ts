import type { CryptoAnswer } from '../relay/types.ts';
import type { BulkRecord, BulkWriteJob } from './bulk-writer.ts';
import { committed, keepExisting, requested } from './idb.ts';

declare const self: DedicatedWorkerGlobalScope;

self.onmessage = async ({ data: job }: MessageEvent<BulkWriteJob>) => {
  const isStored = await write(job).then(
    () => true,
    () => false,
  );
  self.postMessage({ id: job.id, results: [isStored] } satisfies CryptoAnswer);
};

async function write({ database, recordsText, store: name }: BulkWriteJob): Promise<void> {
  const records = JSON.parse(recordsText) as BulkRecord[];
  const db = await openExisting(database);
  try {
    const transaction = db.transaction(name, 'readwrite', { durability: 'relaxed' });
    const done = committed(transaction);
    const store = transaction.objectStore(name);
    for (const { key, value } of records) {
      if (key === undefined) store.add(value).onerror = keepExisting;
      else store.put(value, key);
    }
    transaction.commit?.();
    await done;
  } finally {
    db.close();
  }
}

/** Rejects if the database was deleted: opening it would create an empty one. */
function openExisting(name: string): Promise<IDBDatabase> {
  const request = indexedDB.open(name);
  request.onupgradeneeded = () => request.transaction?.abort();
  return requested(request).then((db) => {
    db.onversionchange = () => db.close();
    return db;
  });
}
