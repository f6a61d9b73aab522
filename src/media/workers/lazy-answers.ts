'use no memo';

import { useEffect, useState } from 'react';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** Answers that take a while, by question. Null means that a question has no answer and isn't asked again. */
export interface LazyAnswers<Answer> {
  peek(question: string): Answer | null | undefined;
  /** `source`: where to find the answer, if the question is only its name. */
  load(question: string, source?: string): Promise<Answer | null>;
}

export interface LazyAnswersOptions<Answer> {
  readonly limit?: number;
  /** Called when an answer is removed. */
  readonly onDrop?: (answer: Answer | null) => void;
}

const MAX_ANSWERS = 200;

/**
 * Keeps the latest answers and evicts the oldest ones. If `ask` can't answer a question, it is asked again the next
 * time. `name`: identifies the reset at logout.
 */
export function createLazyAnswers<Answer>(
  name: string,
  ask: (source: string) => Promise<Answer | null | undefined>,
  { limit = MAX_ANSWERS, onDrop }: LazyAnswersOptions<Answer> = {},
): LazyAnswers<Answer> {
  const answers = new BoundedMap<string, Answer | null>(limit, (_, answer) => onDrop?.(answer));
  const loading = new Map<string, Promise<Answer | null>>();

  const clear = () => {
    for (const answer of answers.values()) onDrop?.(answer);
    answers.clear();
    loading.clear();
  };
  const set = (question: string, answer: Answer | null) => {
    if (answers.size === 0) registerExitReset(name, clear);
    const known = answers.get(question);
    if (known !== undefined && known !== answer) onDrop?.(known);
    answers.renew(question, answer);
  };
  const load = async (question: string, source: string): Promise<Answer | null> => {
    const answer = await ask(source).catch(() => undefined);
    // The account has logged out meanwhile.
    if (!loading.delete(question) || answer === undefined) return null;
    set(question, answer);
    return answer;
  };
  return {
    peek: (question) => answers.get(question),
    load(question, source = question) {
      const known = answers.get(question);
      if (known !== undefined) return Promise.resolve(known);
      const promise = loading.get(question) ?? load(question, source);
      loading.set(question, promise);
      return promise;
    },
  };
}

/**
 * Null until there is an answer. Known answers are available at the first render. Nothing is asked while `source` is
 * null.
 */
export function useLazyAnswer<Answer>(
  answers: LazyAnswers<Answer>,
  question: string | undefined,
  source: string | null = question ?? null,
): Answer | null {
  const known = question === undefined ? null : answers.peek(question);
  const [late, setLate] = useState<{ readonly question: string; readonly answer: Answer | null }>();
  useEffect(() => {
    if (question === undefined || source === null || known !== undefined) return undefined;
    let isShown = true;
    void answers.load(question, source).then((answer) => isShown && setLate({ question, answer }));
    return () => {
      isShown = false;
    };
  }, [answers, question, source, known]);
  return known ?? (late && late.question === question ? late.answer : null);
}
