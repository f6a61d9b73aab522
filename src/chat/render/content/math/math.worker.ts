import katex from 'katex';
import type { WorkerReport } from '#src/media/workers/timed-worker.ts';
import type { Formula } from './formula.ts';

declare const self: DedicatedWorkerGlobalScope;

/** In em: nothing that a formula draws may be larger than a few lines. */
const MAX_SIZE = 20;
/** More markup than this slows the page down. */
const MAX_MARKUP = 120_000;

/** The library builds the markup from the formula alone; it may neither link nor load anything. */
function draw({ latex, display }: Formula): string | null {
  try {
    const markup = katex.renderToString(latex, {
      displayMode: display,
      trust: false,
      strict: 'ignore',
      maxSize: MAX_SIZE,
    });
    return markup.length <= MAX_MARKUP ? markup : null;
  } catch {
    return null; // The text as it was written says more than an error.
  }
}

const report = (message: WorkerReport<string | null>) => self.postMessage(message);

self.onmessage = ({ data }: MessageEvent<Formula>) => report({ answer: draw(data) });
report('ready');
