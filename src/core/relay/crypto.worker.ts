// Checks and makes signatures in bulk, away from the page.
import { loadSignatureEngine, signatureEngine } from './signature-engine.ts';
import type { CryptoAnswer, CryptoWorkerJob } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

/** The compiled engine is worth a short wait, but not a job's deadline. */
const ENGINE_WAIT_MS = 1_000;
const engineReady = Promise.race([
  loadSignatureEngine(),
  new Promise<void>((resolve) => setTimeout(resolve, ENGINE_WAIT_MS)),
]);

self.onmessage = async ({ data: job }: MessageEvent<CryptoWorkerJob>) => {
  await engineReady;
  const engine = signatureEngine();
  const results =
    job.op === 'verify'
      ? job.triples.map((triple) => engine.verify(triple))
      : job.jobs.map((signing) => engine.sign(signing));
  self.postMessage({ id: job.id, results } satisfies CryptoAnswer);
};
