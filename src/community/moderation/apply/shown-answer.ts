import { pickApplyText } from '#src/i18n/language-texts.ts';
import { withoutDirectionOverrides } from '#src/chat/render/text/direction-overrides.ts';
import type { ApplyAnswer, ApplyQuestion } from '#src/community/admin/apply/types.ts';

/** An answer as shown to staff; empty if there is none. */
export const shownAnswer = (question: ApplyQuestion, answer: ApplyAnswer | undefined, language: string): string =>
  withoutDirectionOverrides(textOf(question, answer, language));

function textOf({ options = [] }: ApplyQuestion, answer: ApplyAnswer | undefined, language: string): string {
  if (answer === undefined) return '';
  if (typeof answer === 'string') return answer;
  const option = options.find(({ id }) => id === answer.option);
  if (option?.freeText && answer.text) return answer.text;
  const chosen = option ? pickApplyText(option.text, language) : answer.option;
  return answer.text ? `${chosen}: ${answer.text}` : chosen;
}
