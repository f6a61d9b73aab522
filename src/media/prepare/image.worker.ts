import type { WorkerReport } from '../workers/timed-worker.ts';
import { prepareImage, type ImageAnswer, type ImageQuestion } from './prepare-image.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: WorkerReport<ImageAnswer>) => self.postMessage(message);

self.onmessage = ({ data }: MessageEvent<ImageQuestion>) => {
  prepareImage(data).then(
    (answer) => report({ answer }),
    (error: unknown) => report({ answer: { failure: error instanceof Error ? error.message : String(error) } }),
  );
};
report('ready');
