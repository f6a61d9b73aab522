import { expect, test } from 'vitest';
import { compileTexts } from '../../scripts/compile-messages.ts';

const compiled = (source: string) => compileTexts(source, 'file.tsx');

test.each([
  [
    'in an object',
    `const NAME = { note: 'Ж', defaultMessage: 'Hi' };`,
    `const NAME = { note: 'Ж', defaultMessage: "Hi" };`,
  ],
  ['in two pieces', `f({ defaultMessage: 'a' + \n'b' })`, `f({ defaultMessage: "ab" })`],
  ['as an attribute', `<M defaultMessage="Hi" id="x" />`, `<M defaultMessage={"Hi"} id="x" />`],
  [
    'with a placeholder',
    `f({ defaultMessage: "{name}'s" })`,
    `f({ defaultMessage: [{"type":1,"value":"name"},"'s"] })`,
  ],
  ['that is handed on', `<M defaultMessage={text} />`, `<M defaultMessage={text} />`],
])('a text %s', (_, source, result) => expect(compiled(source)).toBe(result));

test('a text with a form that the page does not word is refused', () => {
  expect(() => compiled(`f({ defaultMessage: '{n, plural, other {{when, date, short}}}' })`)).toThrow(
    'numbers and dates',
  );
});
