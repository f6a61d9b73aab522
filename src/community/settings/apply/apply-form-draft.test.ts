import { expect, test } from 'vitest';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import type { ApplyForm, ApplyQuestion } from '#src/community/admin/apply/types.ts';
import { isAnswerValid, normalizeAnswer } from './answers.ts';
import {
  applyFormLanguages,
  convertQuestionType,
  joinApplyForms,
  lacksLanguage,
  normalizeApplyForm,
  validateApplyForm,
} from './apply-form-draft.ts';

const question: ApplyQuestion = { id: 'q', type: 'short', required: true, text: { en: 'Why?' }, maxLength: 300 };
const options = [
  { id: 'o1', text: { en: 'A ladder' } },
  { id: 'o2', text: { en: 'Something else' }, freeText: true },
] as const;
const choice: ApplyQuestion = { ...question, type: 'choice', maxLength: 200, options };
const formOf = (...questions: ApplyQuestion[]): ApplyForm => ({ ...defaultApplyForm('c', []), questions });

test.each([
  ['a default maximum length changes with the type', question, 'long', { maxLength: 1_000 }],
  [
    'a custom maximum length stays',
    { ...question, maxLength: 120, minLength: 150 },
    'long',
    { maxLength: 120, minLength: 120 },
  ],
  [
    'a new choice question has one empty option',
    { ...question, maxLength: 1_000 },
    'choice',
    { maxLength: 200, options: [{ text: {} }] },
  ],
] as const)('convertQuestionType: %s', (_, from, type, expected) => {
  expect(convertQuestionType(from, type)).toMatchObject({ type, ...expected });
});

test('normalizeApplyForm drops empty texts and options, and validateApplyForm reports missing ones', () => {
  const empty = { id: 'o3', text: { en: ' ' } };
  const message = { en: ' Back soon ', de: ' ' };
  const draft = { ...formOf({ ...choice, minLength: 5, options: [...options, empty] }), message };
  const published = normalizeApplyForm(draft);
  expect(published).toMatchObject({ message: { en: 'Back soon' }, questions: [{ options }] });
  expect(published.questions[0]).not.toHaveProperty('minLength');
  expect(normalizeApplyForm({ ...draft, ...published })).toEqual(published);

  expect(validateApplyForm(formOf())).toEqual({ kind: 'noQuestions' });
  expect(validateApplyForm({ ...formOf(), status: 'paused' })).toBeUndefined();
  expect(validateApplyForm(formOf(question, { ...question, text: {} }))).toEqual({ kind: 'noText', question: 1 });
  expect(validateApplyForm(formOf({ ...choice, options: [empty] }))).toEqual({ kind: 'noOptions', question: 0 });
});

test('joinApplyForms keeps the concurrent changes of two editors', () => {
  const [kept, dropped, reworded] = ['a', 'b', 'c'].map((id) => ({ ...question, id })) as [
    ApplyQuestion,
    ApplyQuestion,
    ApplyQuestion,
  ];
  const [fromMe, fromThem] = ['d', 'e'].map((id) => ({ ...question, id })) as [ApplyQuestion, ApplyQuestion];
  const was = { ...formOf(kept, dropped, reworded), message: { en: 'Soon', de: 'Bald' } };
  const text = { en: 'Why us?' };
  const mine = {
    ...formOf({ ...reworded, text }, kept, dropped, fromMe),
    pow: 18,
    message: { en: 'Later', de: 'Bald' },
  };
  const theirs = {
    ...formOf({ ...kept, required: false }, { ...reworded, text: { en: 'Why now?' } }, fromThem),
    pow: 14,
    status: 'closed',
    message: { en: 'Soon', fr: 'Bientôt' },
  } as const;
  expect(joinApplyForms(was, mine, theirs)).toEqual({
    ...formOf({ ...reworded, text }, { ...kept, required: false }, fromMe, fromThem),
    pow: 18,
    status: 'closed',
    message: { en: 'Later', fr: 'Bientôt' },
  });
  expect(joinApplyForms(was, was, theirs)).toEqual(theirs);
});

test('applyFormLanguages lists all languages in use, and lacksLanguage finds missing translations', () => {
  expect(applyFormLanguages([{ ja: 'はい', xx: '?' }, { fr: ' ' }], ['de'])).toEqual(['ru', 'en', 'de', 'ja', 'xx']);
  expect([lacksLanguage([{ en: 'a' }, {}], 'en'), lacksLanguage([{ en: 'a' }], 'ru')]).toEqual([false, true]);
});

test.each([
  ['a trimmed text', { ...question, minLength: 3 }, { text: ' abc ' }, 'abc', true],
  ['a text that is too short', { ...question, minLength: 4 }, { text: ' abc ' }, 'abc', false],
  ['blanks', question, { text: '  ' }, undefined, false],
  ['blanks in an optional answer', { ...question, required: false }, { text: '  ' }, undefined, true],
  ['an option', choice, { option: 'o1', text: 'left over' }, { option: 'o1' }, true],
  ['an option with free text', choice, { option: 'o2', text: ' rope ' }, { option: 'o2', text: 'rope' }, true],
  ['an option with empty free text', choice, { option: 'o2', text: ' ' }, undefined, false],
  ['an unknown option', choice, { option: 'o9', text: 'x' }, undefined, false],
])('normalizeAnswer and isAnswerValid read %s', (_, asked, input, expected, isValid) => {
  const answer = normalizeAnswer(asked, input);
  expect(answer).toEqual(expected);
  expect(isAnswerValid(asked, answer)).toBe(isValid);
});
