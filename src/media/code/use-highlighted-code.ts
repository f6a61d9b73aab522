// Highlighted code for components. The highlighter loads with the first code block that names a language.
import { createLazyAnswers, useLazyAnswer } from '../workers/lazy-answers.ts';
import { createTimedWorker } from '../workers/timed-worker.ts';
import type { HighlightNode, HighlightQuestion } from './types.ts';

const LIMIT_MS = 1_000;

const askHighlighter = createTimedWorker<HighlightQuestion, readonly HighlightNode[] | null>(
  () => new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module', name: 'highlight' }),
  LIMIT_MS,
  null,
);

/** A question consists of the language that the block names, a null character and the code. */
const highlights = createLazyAnswers('highlighted code', (question) => {
  const end = question.indexOf('\0');
  return askHighlighter({ language: question.slice(0, end), code: question.slice(end + 1) });
});

/** Null while the code is shown without colours, possibly forever. */
export const useHighlightedCode = (code: string, language: string | undefined): readonly HighlightNode[] | null =>
  useLazyAnswer(highlights, language ? `${language}\0${code}` : undefined);
