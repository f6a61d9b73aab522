'use no memo';

import { useEffect, useState } from 'react';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** Answers that take a while, by question. Null stands for a question that has none and is not asked again. */
export interface LazyAnswers<Answer> {
  peek(question: string): Answer | null | undefined;
  /** `source` says where the answer lies, when the question is only its name. */
  load(question: string, source?: string): Promise<Answer | null>;
}

export interface LazyAnswersOptions<Answer> {
  readonly limit?: number;
  /** The answer is forgotten. */
  readonly onDrop?: (answer: Answer | null) => void;
}

const MAX_ANSWERS = 200;

/** Keeps the last answers, the oldest first to go; what `ask` can't answer now it is asked again. `name` is that of its reset. */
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
    // The account has left meanwhile.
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

/** Null until there is an answer; what is known already is there in the first frame. While the source is null nobody asks. */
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
