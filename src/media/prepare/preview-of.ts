import { createTimedWorker } from '../workers/timed-worker.ts';

/** Larger pictures are more than some devices can hold twice. */
const MAX_BYTES = 40 * 2 ** 20;
/** The page draws smaller ones itself without being held up. */
const SMALL_BYTES = 2 ** 19;
const LIMIT_MS = 20_000;

const askWorker = createTimedWorker<Blob, Blob | undefined>(
  () => new Worker(new URL('./preview.worker.ts', import.meta.url), { type: 'module', name: 'previews' }),
  LIMIT_MS,
  undefined,
  { endsIdle: true },
);

/** A picture of the file for a small place; nothing for what is no picture or can't be shown here. */
export async function previewOf(file: File): Promise<Blob | undefined> {
  if (!file.type.startsWith('image/') || file.size >= MAX_BYTES) return undefined;
  return file.size <= SMALL_BYTES ? file : askWorker(file);
}
