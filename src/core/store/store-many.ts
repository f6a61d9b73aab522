import { lazyModule } from '../waves.ts';
import type { BulkRecord } from './bulk-writer.ts';

/** With fewer records, the page is faster than the round trip to a worker. */
export const MANY_RECORDS = 100;
const loadWriter = lazyModule('following', () => import('./bulk-writer.ts'));

/**
 * Has a worker store the items in a database that is open here. Resolves to whether it has; if not, the caller has to do
 * it.
 */
export async function storeMany<Item>(
  db: Promise<IDBDatabase>,
  store: string,
  items: readonly Item[],
  recordOf: (item: Item) => BulkRecord,
): Promise<boolean> {
  try {
    const [{ name: database }, { storeInWorker }] = await Promise.all([db, loadWriter()]);
    return await storeInWorker({ database, store, records: items.map(recordOf) });
  } catch {
    return false;
  }
}
