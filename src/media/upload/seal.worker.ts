import { encryptAttachmentFile } from '#src/core/media/attachment-crypto.ts';
import { sha256OfBlob } from '#src/core/media/blob-hash.ts';
import type { WorkerReport } from '../workers/timed-worker.ts';
import type { SealAnswer, SealQuestion } from './seal-file.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: WorkerReport<SealAnswer>) => self.postMessage(message);

async function seal({ file, isEncrypted }: SealQuestion): Promise<SealAnswer> {
  if (!isEncrypted) return { file, hash: await sha256OfBlob(file) };
  const { file: sealed, key, nonce, originalHash: ox } = await encryptAttachmentFile(file);
  // The servers must not learn the type and name of an encrypted file.
  const opaque = new File([sealed], 'file', { type: 'application/octet-stream' });
  return { file: opaque, hash: await sha256OfBlob(opaque), encryption: { algorithm: 'aes-gcm', key, nonce, ox } };
}

self.onmessage = ({ data }: MessageEvent<SealQuestion>) => {
  seal(data).then(
    (answer) => report({ answer }),
    (error: unknown) => report({ answer: { failure: String(error) } }),
  );
};
report('ready');
