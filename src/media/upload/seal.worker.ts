import { encryptAttachmentFile } from '#src/core/media/attachment-crypto.ts';
import { sha256OfBlob } from '#src/core/media/blob-hash.ts';
import type { WorkerReport } from '../workers/timed-worker.ts';
import type { SealAnswer, SealQuestion } from './seal-file.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: WorkerReport<SealAnswer>) => self.postMessage(message);

async function seal({ file, isEncrypted }: SealQuestion): Promise<SealAnswer> {
  if (!isEncrypted) return { file, hash: await sha256OfBlob(file) };
  const { file: sealed, key, nonce, originalHash: ox } = await encryptAttachmentFile(file);
  // Its servers learn neither what an encrypted file is nor what it is called.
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
