import type { WorkerReport } from '#src/media/workers/timed-worker.ts';
import { readArchive } from './read-archive.ts';
import type { UnpackAnswer } from './unpack-archive.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: WorkerReport<UnpackAnswer>, moved: Transferable[] = []) => self.postMessage(message, moved);

self.onmessage = ({ data }: MessageEvent<Uint8Array>) => {
  try {
    const files = readArchive(data);
    report({ answer: { files } }, [...new Set(Array.from(files.values(), ({ buffer }) => buffer as ArrayBuffer))]);
  } catch (error) {
    report({ answer: { failure: error instanceof Error ? error.message : String(error) } });
  }
};
report('ready');
