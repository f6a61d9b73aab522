'use no memo';

import { MATH_SOURCE } from '#src/chat/timeline/dom-attributes.ts';
import { createLazyAnswers, useLazyAnswer } from '#src/media/workers/lazy-answers.ts';
import { createTimedWorker } from '#src/media/workers/timed-worker.ts';
import { MAX_FORMULAS } from '../../text/markdown/math.ts';
import { letKeysScroll } from '../let-keys-scroll.ts';
import type { Formula } from './formula.ts';

/**
 * The rendered formulas of a message may have this many characters of markup in total, which is about 1,500 elements.
 */
const MESSAGE_SPACE = 100_000;
export const formulaSpaceFor = (count: number): number =>
  Math.floor(MESSAGE_SPACE / Math.min(MAX_FORMULAS, Math.max(1, count)));

/** Only formulas designed to be slow take longer. */
const LIMIT_MS = 1_000;

const drawFormula = createTimedWorker<Formula, string | null>(
  () => new Worker(new URL('./math.worker.ts', import.meta.url), { type: 'module', name: 'math' }),
  LIMIT_MS,
  null,
);

/** Caches markup by formula. Keys of formulas with their own line begin with a line feed. */
const formulas = createLazyAnswers('formulas', async (question) => {
  const display = question.startsWith('\n');
  const [markup] = await Promise.all([
    drawFormula({ latex: display ? question.slice(1) : question, display }),
    import('katex/dist/katex.min.css'),
  ]);
  return markup;
});

export interface MathRenderProps extends Formula {
  /** The source including dollar signs. Shown until the formula is rendered, and copied instead of it. */
  readonly raw: string;
  /** A formula with more markup than this remains text. */
  readonly space: number;
}

export function MathRender({ latex, raw, display, space }: MathRenderProps) {
  const markup = useLazyAnswer(formulas, display ? `\n${latex}` : latex);
  const attributes = { [MATH_SOURCE]: raw, 'data-math': display ? 'display' : 'inline', dir: 'ltr' };
  const className = display
    ? 'my-2 block max-w-full overflow-x-auto overflow-y-hidden whitespace-normal'
    : 'inline-block max-w-full overflow-x-auto overflow-y-hidden align-middle whitespace-nowrap';
  if (markup === null || markup.length > space) {
    return (
      <span {...attributes} className={display ? 'my-2 block' : undefined}>
        {raw}
      </span>
    );
  }
  return (
    <span ref={letKeysScroll} {...attributes} className={className} dangerouslySetInnerHTML={{ __html: markup }} />
  );
}
