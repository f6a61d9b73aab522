// Decrypts private messages in bulk, off the main thread.
import { awaitSignatureEngine } from '#src/core/relay/signature-engine.ts';
import { type DmsJob, openDm } from './open-dm.ts';

declare const self: DedicatedWorkerGlobalScope;

self.onmessage = async ({ data: { id, reader, wraps } }: MessageEvent<DmsJob>) => {
  await awaitSignatureEngine();
  self.postMessage({ id, results: wraps.map((wrap) => openDm(wrap, reader)) });
};
