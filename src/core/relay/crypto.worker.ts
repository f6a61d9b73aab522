// Verifies and creates signatures in bulk, off the main thread.
import { awaitSignatureEngine, signatureEngine } from './signature-engine.ts';
import type { CryptoAnswer, CryptoWorkerJob } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

self.onmessage = async ({ data: job }: MessageEvent<CryptoWorkerJob>) => {
  await awaitSignatureEngine();
  const engine = signatureEngine();
  const results =
    job.op === 'verify'
      ? job.triples.map((triple) => engine.verify(triple))
      : job.jobs.map((signing) => engine.sign(signing));
  self.postMessage({ id: job.id, results } satisfies CryptoAnswer);
};
