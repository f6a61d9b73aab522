import { useEffect, useRef, useState } from 'react';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import {
  composerKeyOf,
  draftReady,
  forgetSentText,
  readComposerDraft,
  resetComposerDrafts,
  saveComposerDraft,
} from '#src/chat/composer/draft/composer-drafts.ts';
import type { ApplyAnswers } from '#src/community/admin/apply/types.ts';
import { type AnswerInput, type AnswerInputs, inputsOf } from './answers.ts';

/** There is one form per deployment, so one draft per account is enough. */
const DRAFT = composerKeyOf(undefined, 'application');

/**
 * The values of the fields: the answers already sent, or a draft. The draft is stored until it is sent, because users
 * look things up meanwhile and phones close background pages.
 */
export function useAnswers(sent: ApplyAnswers | undefined) {
  const [inputs, setInputs] = useState(() => inputsOf(sent ?? {}));
  const hasWritten = useRef(false);
  const isDraft = sent === undefined;
  useEffect(() => {
    if (!isDraft) return undefined;
    registerExitReset('drafts', resetComposerDrafts);
    let isWanted = true;
    void draftReady(DRAFT).then(() => {
      if (isWanted && !hasWritten.current) setInputs(readInputs(readComposerDraft(DRAFT).content));
    });
    return () => void (isWanted = false);
  }, [isDraft]);
  const change = (questionId: string, input: AnswerInput) => {
    hasWritten.current = true;
    const next = new Map(inputs).set(questionId, input);
    setInputs(next);
    if (isDraft) saveComposerDraft(DRAFT, { content: JSON.stringify(Object.fromEntries(next)) });
  };
  return { inputs, change };
}

/** Call this when the answers have been sent. */
export const forgetAnswers = (): void => forgetSentText(DRAFT, readComposerDraft(DRAFT).content);

const readInputs = (draft: string): AnswerInputs =>
  new Map(
    Object.entries(parseJsonObject(draft) ?? {}).flatMap(([questionId, input]) => {
      const { option, text } = isRecord(input) ? input : {};
      if (typeof text !== 'string') return [];
      return [[questionId, { text, ...(typeof option === 'string' && { option }) }]];
    }),
  );
