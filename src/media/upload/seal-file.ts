import type { AttachmentEncryption } from '#src/core/contracts/media.ts';
import { createTimedWorker } from '../workers/timed-worker.ts';

export interface SealQuestion {
  readonly file: File;
  readonly isEncrypted: boolean;
}

/** A file as it is uploaded to media servers, with its hash. */
export interface SealedFile {
  readonly file: File;
  readonly hash: string;
  readonly encryption?: AttachmentEncryption | undefined;
}
export type SealAnswer = SealedFile | { readonly failure: string };

/** Slow storage needs long for a video. */
const LIMIT_MS = 600_000;

/** Encrypting or hashing a large file copies it, which would block the page. */
const askWorker = createTimedWorker<SealQuestion, SealAnswer>(
  () => new Worker(new URL('./seal.worker.ts', import.meta.url), { type: 'module', name: 'sealing' }),
  LIMIT_MS,
  { failure: 'The file takes too long.' },
  { endsIdle: true },
);

export async function sealFile(file: File, isEncrypted: boolean): Promise<SealedFile> {
  const answer = await askWorker({ file, isEncrypted });
  if (!answer) throw new Error('The worker for uploads can not be loaded.');
  if ('failure' in answer) throw new Error(answer.failure);
  return answer;
}
