// Verifies and creates signatures and checks public keys in bulk, off the main thread.
import { hexToBytes } from '@noble/hashes/utils.js';
import { awaitSignatureEngine, signatureEngine } from './signature-engine.ts';
import type { CryptoAnswer, CryptoWorkerJob, SignatureEngine } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

self.onmessage = async ({ data: job }: MessageEvent<CryptoWorkerJob>) => {
  await awaitSignatureEngine();
  self.postMessage({ id: job.id, results: resultsOf(job, signatureEngine()) } satisfies CryptoAnswer);
};

function resultsOf(job: CryptoWorkerJob, engine: SignatureEngine): readonly unknown[] {
  if (job.op === 'verify') return job.triples.map((triple) => engine.verify(triple));
  if (job.op === 'sign') return job.jobs.map(([hash, sk]) => engine.sign({ hash, sk: hexToBytes(sk) }));
  if (job.op === 'publicKeys') return job.secretKeys.map((secretKey) => engine.publicKey(hexToBytes(secretKey)));
  return job.keys.map((key) => engine.isPublicKey(key));
}
