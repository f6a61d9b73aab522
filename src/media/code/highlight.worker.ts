import type { WorkerReport } from '../workers/timed-worker.ts';
import { highlightCode } from './highlight-code.ts';
import type { HighlightNode, HighlightQuestion } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: WorkerReport<readonly HighlightNode[] | null>) => self.postMessage(message);

self.onmessage = ({ data: { language, code } }: MessageEvent<HighlightQuestion>) =>
  report({ answer: highlightCode(language, code) });
report('ready');
