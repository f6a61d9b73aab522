import katex from 'katex';
import type { WorkerReport } from '#src/media/workers/timed-worker.ts';
import type { Formula } from './formula.ts';

declare const self: DedicatedWorkerGlobalScope;

/** The maximum size in em, which limits formulas to the height of a few lines. */
const MAX_SIZE = 20;
/** More markup than this would slow down the page. */
const MAX_MARKUP = 120_000;

/** With these options, the markup contains no links and loads nothing. */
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
    return null; // The source text is more useful than an error message.
  }
}

const report = (message: WorkerReport<string | null>) => self.postMessage(message);

self.onmessage = ({ data }: MessageEvent<Formula>) => report({ answer: draw(data) });
report('ready');
