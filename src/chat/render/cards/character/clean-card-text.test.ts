import { expect, test } from 'vitest';
import { cleanCardText, splitAtPlaceholders, splitCardText } from './clean-card-text.ts';

test.each([
  ['One <!-- a remark --> two {{Char}}', 'One  two Mi$&ra'],
  ['One <!-- left open', 'One'],
])('cleanCardText removes comments from %s and fills in the name', (text, shown) =>
  expect(cleanCardText(text, 'Mi$&ra')).toBe(shown),
);

test('splitCardText splits examples at <START> lines, splitAtPlaceholders at short placeholders', () => {
  expect(splitCardText('<START>\nA\n  <start> \n\n<START>\nB <START>')).toEqual(['A', 'B <START>']);
  expect(splitAtPlaceholders(`{{user}} waves {{${'x'.repeat(41)}}}`)).toEqual([
    '',
    'user',
    ` waves {{${'x'.repeat(41)}}}`,
  ]);
});
