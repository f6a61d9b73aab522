import { expect, test } from 'vitest';
import { buildMutedWordMatcher, normalizeMutedWord } from './muted-words.ts';

test.each([
  ['cat', ['Cat', 'a CAT!'], ['category', 'concat', 'cat_a', 'cat1', 'écat']],
  ['good night', ['good  night', 'good\nnight'], ['goodnight']],
  ['wow!!', ['wow!!a'], ['awow!!', 'wow!']],
  ['a+b', ['a+b'], ['aab']],
  ['ｃａｔ', ['cat', 'ｃａｔ'], ['category']],
  ['😀', ['a😀b'], ['a']],
])('%s hides whole words only', (word, hidden, shown) => {
  const isMuted = buildMutedWordMatcher(['', ' ', word, 'never']);
  expect([hidden, shown].map((texts) => texts.map((text) => isMuted?.(text)))).toEqual([
    hidden.map(() => true),
    shown.map(() => false),
  ]);
});

test('words are stored in one form, and a list without any hides nothing', () => {
  expect(normalizeMutedWord(' ｇood \u00a0 night ')).toBe('good night');
  expect(buildMutedWordMatcher(['', '  '])).toBeUndefined();
});
