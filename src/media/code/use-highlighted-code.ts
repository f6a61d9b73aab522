// Highlighted code for those who draw it. The highlighter loads with the first block that names its language.
import { createLazyAnswers, useLazyAnswer } from '../workers/lazy-answers.ts';
import { createTimedWorker } from '../workers/timed-worker.ts';
import type { HighlightNode, HighlightQuestion } from './types.ts';

const LIMIT_MS = 1_000;

const askHighlighter = createTimedWorker<HighlightQuestion, readonly HighlightNode[] | null>(
  () => new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module', name: 'highlight' }),
  LIMIT_MS,
  null,
);

/** The language as the block names it, a null character, and the code. */
const highlights = createLazyAnswers('highlighted code', (question) => {
  const end = question.indexOf('\0');
  return askHighlighter({ language: question.slice(0, end), code: question.slice(end + 1) });
});

/** Null as long as the code is shown as it is, which may be for good. */
export const useHighlightedCode = (code: string, language: string | undefined): readonly HighlightNode[] | null =>
  useLazyAnswer(highlights, language ? `${language}\0${code}` : undefined);
