// Decrypts private messages in bulk, off the main thread.
import { awaitSignatureEngine } from '#src/core/relay/signature-engine.ts';
import { type LettersJob, openLetter } from './open-letter.ts';

declare const self: DedicatedWorkerGlobalScope;

self.onmessage = async ({ data: { id, reader, wraps } }: MessageEvent<LettersJob>) => {
  await awaitSignatureEngine();
  self.postMessage({ id, results: wraps.map((wrap) => openLetter(wrap, reader)) });
};
