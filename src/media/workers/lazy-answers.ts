import { useEffect, useState } from 'react';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** Answers that take a while, by question. Null stands for a question that has none and is not asked again. */
export interface LazyAnswers<Answer> {
  peek(question: string): Answer | null | undefined;
  load(question: string): Promise<Answer | null>;
}

const MAX_ANSWERS = 200;

/** Keeps the last answers, the oldest first to go; what `ask` can't answer now it is asked again. `name` is that of its reset. */
export function createLazyAnswers<Answer>(
  name: string,
  ask: (question: string) => Promise<Answer | null | undefined>,
): LazyAnswers<Answer> {
  const answers = new BoundedMap<string, Answer | null>(MAX_ANSWERS);
  const loading = new Map<string, Promise<Answer | null>>();

  const load = async (question: string): Promise<Answer | null> => {
    const answer = await ask(question).catch(() => undefined);
    loading.delete(question);
    if (answer === undefined) return null;
    if (answers.size === 0) registerExitReset(name, () => answers.clear());
    answers.set(question, answer);
    return answer;
  };
  return {
    peek: (question) => answers.get(question),
    load(question) {
      const known = answers.get(question);
      if (known !== undefined) return Promise.resolve(known);
      const promise = loading.get(question) ?? load(question);
      loading.set(question, promise);
      return promise;
    },
  };
}

/** Null until there is an answer; what is known already is there in the first frame. */
export function useLazyAnswer<Answer>(answers: LazyAnswers<Answer>, question: string | undefined): Answer | null {
  const known = question === undefined ? null : answers.peek(question);
  const [late, setLate] = useState<{ readonly question: string; readonly answer: Answer | null }>();
  useEffect(() => {
    if (question === undefined || known !== undefined) return undefined;
    let isShown = true;
    void answers.load(question).then((answer) => isShown && setLate({ question, answer }));
    return () => {
      isShown = false;
    };
  }, [answers, question, known]);
  return known ?? (late && late.question === question ? late.answer : null);
}
