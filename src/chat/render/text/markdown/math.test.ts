import { expect, test } from 'vitest';
import { newMathBudget, splitMath } from './math.ts';

const formulas = (text: string, budget = newMathBudget()) =>
  splitMath(text, budget).map((piece) => (piece.type === 'text' ? piece.value : [piece.latex, piece.display]));

test.each([
  ['so $x$, and', ['so ', ['x', false], ', and']],
  ['is $$a\nb$$ so', ['is ', ['a\nb', true], ' so']],
  [String.raw`$a\$b$`, [[String.raw`a\$b`, false]]],
  ['$5 and $10', ['$5 and $10']],
  ['$ x$ US$x$ $x$5 $x $ $$x$', ['$ x$ US$x$ $x$5 $x $ $$x$']],
  [String.raw`\$x$`, [String.raw`\$x$`]],
  ['$a\nb$', ['$a\nb$']],
  ['https://a.example/$x$ a.example/$x$ b $y$', ['https://a.example/$x$ a.example/$x$ b ', ['y', false]]],
  ['$$  $$', ['$$  $$']],
])('splitMath(%j)', (text, pieces) => expect(formulas(text)).toEqual(pieces));

test('a message renders at most 32 formulas with 8192 characters in total', () => {
  const found = (text: string) => formulas(text).filter((piece) => typeof piece !== 'string').length;
  expect(found('$x$ '.repeat(40))).toBe(32);
  expect(found(`$${'x'.repeat(2048)}$ $${'x'.repeat(2049)}$`)).toBe(1);
  const long = `$${'x'.repeat(2000)}$ `;
  expect(found(`${long.repeat(5)}$x$`)).toBe(5);
});
