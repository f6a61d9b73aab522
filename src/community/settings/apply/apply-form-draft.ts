// The editing state of the application form.
import { randomBytes } from '@noble/hashes/utils.js';
import { LANGUAGES } from '#src/i18n/languages.ts';
import type { LanguageTexts } from '#src/i18n/language-texts.ts';
import { APPLY_ANSWER_MAX, MAX_OPTIONS } from '#src/community/admin/apply/parse-apply-form.ts';
import type { ApplyForm, ApplyOption, ApplyQuestion, ApplyQuestionType } from '#src/community/admin/apply/types.ts';

export const MAX_QUESTIONS = 5;
export const MAX_MESSAGE = 300;
export const MAX_QUESTION_TEXT = 500;
const CHOICE_ANSWER_MAX = 200;

/** Default maximum length of answers. */
export const APPLY_TYPE_MAX_LENGTH: Readonly<Record<ApplyQuestionType, number>> = {
  short: 300,
  long: 1_000,
  choice: CHOICE_ANSWER_MAX,
};
export const longestAnswer = (type: ApplyQuestionType): number =>
  type === 'choice' ? CHOICE_ANSWER_MAX : APPLY_ANSWER_MAX;

type FormContent = Omit<ApplyForm, 'community' | 'relays' | 'rules'>;

/** The form in its published format. Also used to compare drafts. */
export function normalizeApplyForm(form: ApplyForm): FormContent {
  const { dailyLimit, message, pow, questions, retryAfterDays, status } = form;
  const texts = trimTexts(message, MAX_MESSAGE);
  return {
    status,
    questions: questions.map(normalizeQuestion),
    pow,
    retryAfterDays,
    dailyLimit,
    ...(Object.keys(texts).length > 0 && { message: texts }),
  };
}

/**
 * Merges concurrent edits: keeps what was changed here since the form was `was`, and takes everything else from
 * `others`.
 */
export function joinApplyForms(was: ApplyForm, own: ApplyForm, others: ApplyForm): ApplyForm {
  const [before, mine, theirs] = [normalizeApplyForm(was), normalizeApplyForm(own), normalizeApplyForm(others)];
  const pick = <Field extends keyof FormContent>(field: Field) =>
    mine[field] === before[field] ? theirs[field] : mine[field];
  return {
    ...own,
    status: pick('status'),
    pow: pick('pow'),
    retryAfterDays: pick('retryAfterDays'),
    dailyLimit: pick('dailyLimit'),
    questions: joinQuestions(before.questions, mine.questions, theirs.questions),
    message: joinTexts(before.message, mine.message, theirs.message),
  };
}

function joinQuestions(
  before: readonly ApplyQuestion[],
  mine: readonly ApplyQuestion[],
  theirs: readonly ApplyQuestion[],
): readonly ApplyQuestion[] {
  const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);
  if (isSame(mine, before)) return theirs;
  const inList = (list: readonly ApplyQuestion[], { id }: ApplyQuestion) => list.find((question) => question.id === id);
  return [
    ...mine.flatMap((question) =>
      isSame(question, inList(before, question)) ? (inList(theirs, question) ?? []) : question,
    ),
    ...theirs.filter((question) => !inList(before, question) && !inList(mine, question)),
  ];
}

/** Merges texts like `joinApplyForms`, per language. */
export function joinTexts(was: LanguageTexts = {}, own: LanguageTexts = {}, others: LanguageTexts = {}): LanguageTexts {
  const texts = Object.keys({ ...others, ...own }).map(
    (language) => [language, (own[language] === was[language] ? others : own)[language] ?? ''] as const,
  );
  return Object.fromEntries(texts.filter(([, text]) => text));
}

function normalizeQuestion(question: ApplyQuestion): ApplyQuestion {
  const { id, minLength, options = [], required, text, type } = question;
  const maxLength = clamp(question.maxLength || APPLY_TYPE_MAX_LENGTH[type], 1, APPLY_ANSWER_MAX);
  return {
    id,
    type,
    required,
    text: trimTexts(text, MAX_QUESTION_TEXT),
    ...(type !== 'choice' && minLength && { minLength: Math.min(minLength, maxLength) }),
    maxLength,
    ...(type === 'choice' && {
      options: options
        .filter((option) => hasText(option.text))
        .slice(0, MAX_OPTIONS)
        .map((option): ApplyOption => ({
          id: option.id,
          text: trimTexts(option.text, MAX_QUESTION_TEXT),
          ...(option.freeText && { freeText: true }),
        })),
    }),
  };
}

/** Why the form can't be published. `question` is an index. */
export type ApplyFormProblem =
  | { readonly kind: 'noQuestions' }
  | { readonly kind: 'noText' | 'noOptions'; readonly question: number };

export function validateApplyForm({ questions, status }: ApplyForm): ApplyFormProblem | undefined {
  if (status === 'open' && questions.length === 0) return { kind: 'noQuestions' };
  for (const [index, { options = [], text, type }] of questions.entries()) {
    if (!hasText(text)) return { kind: 'noText', question: index };
    if (type === 'choice' && !options.some((option) => hasText(option.text))) {
      return { kind: 'noOptions', question: index };
    }
  }
  return undefined;
}

/** Keeps the settings that the new type supports, and custom maximum lengths. */
export function convertQuestionType(question: ApplyQuestion, type: ApplyQuestionType): ApplyQuestion {
  const { maxLength, minLength, options = [], type: former, ...rest } = question;
  if (type === former && (type !== 'choice' || options.length > 0)) return question;
  const usual = APPLY_TYPE_MAX_LENGTH[type];
  const isUsual = maxLength === undefined || maxLength === APPLY_TYPE_MAX_LENGTH[former];
  const next = { ...rest, type, maxLength: isUsual ? usual : Math.min(maxLength, usual) };
  if (type === 'choice') return { ...next, options: options.length > 0 ? options : [newOption([])] };
  return { ...next, ...(minLength && { minLength: Math.min(minLength, next.maxLength) }) };
}

export const newQuestion = (others: readonly ApplyQuestion[]): ApplyQuestion => ({
  id: randomApplyId('q', others),
  type: 'short',
  required: true,
  text: {},
  maxLength: APPLY_TYPE_MAX_LENGTH.short,
});

export const newOption = (others: readonly ApplyOption[]): ApplyOption => ({
  id: randomApplyId('o', others),
  text: {},
});

/** The languages in which the form can be edited, in the order of their buttons. */
export function applyFormLanguages(texts: readonly LanguageTexts[], added: readonly string[]): readonly string[] {
  const written = texts.flatMap((each) => Object.keys(each).filter((language) => each[language]?.trim()));
  const known = ['ru', 'en', ...LANGUAGES.map(({ code }) => code)];
  const used = new Set(['ru', 'en', ...added, ...written]);
  const others = [...used].filter((language) => !known.includes(language)).sort((a, b) => a.localeCompare(b));
  return [...new Set(known)].filter((language) => used.has(language)).concat(others);
}

export const textsOfQuestion = ({ options = [], text }: ApplyQuestion): readonly LanguageTexts[] => [
  text,
  ...options.map((option) => option.text),
];

/** Whether any text exists in other languages but not in this one. */
export const lacksLanguage = (texts: readonly LanguageTexts[], language: string): boolean =>
  texts.some((each) => hasText(each) && !each[language]?.trim());

const hasText = (texts: LanguageTexts): boolean => Object.values(texts).some((text) => text.trim());

/** Sets the text for a language; an empty text removes the language. */
export function withText(texts: LanguageTexts, language: string, text: string): LanguageTexts {
  const { [language]: _, ...others } = texts;
  return text ? { ...texts, [language]: text } : others;
}

function trimTexts(texts: LanguageTexts = {}, max: number): LanguageTexts {
  const trimmed = Object.entries(texts).map(([language, text]) => [language, text.trim().slice(0, max)] as const);
  return Object.fromEntries(trimmed.filter(([, text]) => text));
}

function randomApplyId(prefix: string, existing: readonly { readonly id: string }[]): string {
  const letters = Array.from(randomBytes(4), (byte) => byte.toString(36).padStart(2, '0')).join('');
  const id = prefix + letters.slice(0, 6);
  return existing.some((other) => other.id === id) ? randomApplyId(prefix, existing) : id;
}

const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));
