// Opens wraps in bulk, away from the page.
import { awaitSignatureEngine } from '#src/core/relay/signature-engine.ts';
import { readWrap } from './read-wrap.ts';
import type { OpeningAnswer, OpeningJob } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

self.onmessage = async ({ data: { channel, id, wraps } }: MessageEvent<OpeningJob>) => {
  await awaitSignatureEngine();
  const results = wraps.map((wrap) => readWrap(wrap, channel));
  self.postMessage({ id, results } satisfies OpeningAnswer);
};
