import { expect, test } from 'vitest';
import { buildMutedWordMatcher, normalizeMutedWord } from './muted-words.ts';

test.each([
  ['cat', ['Cat', 'a CAT!'], ['category', 'concat', 'cat_a', 'cat1', 'écat']],
  ['good night', ['good  night', 'good\nnight'], ['goodnight']],
  ['wow!!', ['wow!!a'], ['awow!!', 'wow!']],
  ['a+b', ['a+b'], ['aab']],
  ['ｃａｔ', ['cat', 'ｃａｔ'], ['category']],
  ['😀', ['a😀b'], ['a']],
])('the muted word %s matches only whole words', (word, hidden, shown) => {
  const isMuted = buildMutedWordMatcher(['', ' ', word, 'never']);
  expect([hidden, shown].map((texts) => texts.map((text) => isMuted?.(text)))).toEqual([
    hidden.map(() => true),
    shown.map(() => false),
  ]);
});

test('normalizeMutedWord unifies width and spaces, and a list of blank words matches nothing', () => {
  expect(normalizeMutedWord(' ｇood \u00a0 night ')).toBe('good night');
  expect(buildMutedWordMatcher(['', '  '])).toBeUndefined();
});
