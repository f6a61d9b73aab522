import { expect, test } from 'vitest';
import { maskCodeSpans, splitInlineCode } from './inline-code.ts';

test.each([
  ['a `b` c', ['a ', ['b'], ' c']],
  ['``a``', ['`', ['a'], '`']],
  ['\\`a\\\\`b\\`c', ['\\`a\\\\', ['b\\'], 'c']],
  ['`a\nb`', ['`a\nb`']],
  ['', []],
])('splitInlineCode(%j)', (text, pieces) => {
  expect(splitInlineCode(text).map(({ code, value }) => (code ? [value] : value))).toEqual(pieces);
});

test.each([
  ['#a `#b` #c', '#a      #c'],
  ['x ```js\n#a\n``` `#b', 'x      \n  \n    `#b'],
  ['`a ```#b``` c`', '`a          c`'],
  ['```\n```#a', '```\n```#a'],
  ['~~~\n#a\n~~~', '   \n  \n   '],
])('maskCodeSpans(%j) keeps every position', (text, masked) => expect(maskCodeSpans(text)).toBe(masked));
