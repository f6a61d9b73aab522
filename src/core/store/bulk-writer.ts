// For each record that the page itself stores, the browser sends it an event, which costs more than the write. So
// thousands of records are stored by a worker.
import { registerExitReset } from '../exit-resets.ts';
import { PassingWorkers } from '../relay/passing-workers.ts';

export interface BulkWrite {
  /** Must exist already. */
  readonly database: string;
  readonly store: string;
  readonly records: readonly BulkRecord[];
}

/** Without `key` for a store whose records contain their keys. Of those, existing ones stay as they are. */
export interface BulkRecord {
  readonly key?: string;
  /** Anything that JSON can represent. */
  readonly value: unknown;
}

/** Browsers copy a text to a worker much faster than thousands of objects. */
export interface BulkWriteJob extends Omit<BulkWrite, 'records'> {
  readonly id: number;
  readonly recordsText: string;
}

const START_MS = 3_000;
/** Slow phones need several milliseconds per record. */
const RECORD_MS = 10;

const writers = new PassingWorkers(
  () => new Worker(new URL('./bulk-writer.worker.ts', import.meta.url), { type: 'module', name: 'storing' }),
  { starting: 1, waiting: 1, count: 1 },
);

/** Writes all records in one transaction. Resolves to whether they are stored; if not, the caller has to do it. */
export async function storeInWorker({ records, ...place }: BulkWrite): Promise<boolean> {
  // Nothing may be written after the databases have been deleted.
  registerExitReset('bulk writer', () => writers.end());
  const [isStored = false] = await writers.run([records], {
    threshold: 1,
    deadlineMs: START_MS + records.length * RECORD_MS,
    jobOf: () => ({ ...place, recordsText: JSON.stringify(records) }) satisfies Omit<BulkWriteJob, 'id'>,
    runHere: async () => [false],
    normalize: (result) => result === true,
  });
  return isStored;
}
