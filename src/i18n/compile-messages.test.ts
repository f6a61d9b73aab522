import { expect, test } from 'vitest';
import { compileTexts } from '../../scripts/compile-messages.ts';

const compiled = (source: string) => compileTexts(source, 'file.tsx');

test.each([
  [
    'in an object',
    `const NAME = { note: 'Ж', defaultMessage: 'Hi' };`,
    `const NAME = { note: 'Ж', defaultMessage: "Hi" };`,
  ],
  ['in two concatenated parts', `f({ defaultMessage: 'a' + \n'b' })`, `f({ defaultMessage: "ab" })`],
  ['as an attribute', `<M defaultMessage="Hi" id="x" />`, `<M defaultMessage={"Hi"} id="x" />`],
  [
    'with a placeholder',
    `f({ defaultMessage: "{name}'s" })`,
    `f({ defaultMessage: [{"type":1,"value":"name"},"'s"] })`,
  ],
  ['in a variable', `<M defaultMessage={text} />`, `<M defaultMessage={text} />`],
])('compileTexts compiles a text %s', (_, source, result) => expect(compiled(source)).toBe(result));

test('compileTexts rejects a text with a date or number format', () => {
  expect(() => compiled(`f({ defaultMessage: '{n, plural, other {{when, date, short}}}' })`)).toThrow(
    'numbers and dates',
  );
});
