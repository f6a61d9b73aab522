import { createTimedWorker } from '#src/media/workers/timed-worker.ts';

/** By file name, without a leading slash. */
export type AppFiles = ReadonlyMap<string, Uint8Array>;
export type UnpackAnswer = { readonly files: AppFiles } | { readonly failure: string };

/** An archive can be designed to take forever to unpack. */
const LIMIT_MS = 60_000;

const askWorker = createTimedWorker<Uint8Array, UnpackAnswer>(
  () => new Worker(new URL('./unpack.worker.ts', import.meta.url), { type: 'module', name: 'mini-app' }),
  LIMIT_MS,
  { failure: 'xdc archive takes too long' },
  { endsIdle: true },
);

export async function unpackArchive(archive: Uint8Array): Promise<AppFiles> {
  const answer = await askWorker(archive);
  if (!answer) throw new Error('The worker for mini-apps can not be loaded.');
  if ('failure' in answer) throw new Error(answer.failure);
  return answer.files;
}
