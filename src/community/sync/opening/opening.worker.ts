// Opens batches of wraps in a worker.
import { awaitSignatureEngine, loadSignatureEngine } from '#src/core/relay/signature-engine.ts';
import type { StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { readWrap } from './read-wrap.ts';
import type { OpeningAnswer, OpeningJob } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

void loadSignatureEngine();

self.onmessage = async ({ data: { id, source, wraps } }: MessageEvent<OpeningJob>) => {
  await awaitSignatureEngine();
  const results = (JSON.parse(wraps) as StreamWrap[]).map((wrap) => readWrap(wrap, source));
  self.postMessage({ id, results } satisfies OpeningAnswer);
};
