// Converts between the fields of the application form and the answers that are sent.
import { APPLY_ANSWER_MAX } from '#src/community/admin/apply/parse-apply-form.ts';
import type { ApplyAnswer, ApplyAnswers, ApplyQuestion } from '#src/community/admin/apply/types.ts';

const OWN_ANSWER_MAX = 200;

export interface AnswerInput {
  readonly text: string;
  readonly option?: string;
}
/** By question id. */
export type AnswerInputs = ReadonlyMap<string, AnswerInput>;

/** The field values for editing an application that was already sent. */
export const inputsOf = (answers: ApplyAnswers): AnswerInputs =>
  new Map(
    Object.entries(answers).map(([id, answer]) => [
      id,
      typeof answer === 'string' ? { text: answer } : { option: answer.option, text: answer.text ?? '' },
    ]),
  );

/** `undefined` if the question hasn't been answered. */
export function normalizeAnswer(question: ApplyQuestion, input: AnswerInput | undefined): ApplyAnswer | undefined {
  const { maxLength, options = [], type } = question;
  const text = (input?.text ?? '')
    .trim()
    .slice(0, maxLength ?? (type === 'choice' ? OWN_ANSWER_MAX : APPLY_ANSWER_MAX));
  if (type !== 'choice') return text || undefined;
  const chosen = options.find(({ id }) => id === input?.option);
  if (!chosen) return undefined;
  if (!chosen.freeText) return { option: chosen.id };
  return text ? { option: chosen.id, text } : undefined;
}

export function isAnswerValid({ minLength = 0, required }: ApplyQuestion, answer: ApplyAnswer | undefined): boolean {
  if (answer === undefined) return !required;
  return typeof answer !== 'string' || answer.length >= minLength;
}

/** Only contains questions with an answer. */
export const answersOf = (questions: readonly ApplyQuestion[], inputs: AnswerInputs): ApplyAnswers =>
  Object.fromEntries(
    questions.flatMap((question) => {
      const answer = normalizeAnswer(question, inputs.get(question.id));
      return answer === undefined ? [] : [[question.id, answer]];
    }),
  );
