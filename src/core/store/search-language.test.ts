import { expect, test } from 'vitest';
import { parseSearch, quoteSearchWords } from './search-language.ts';

test('quoteSearchWords turns typed terms and negations into plain words', () => {
  const typed = '--secret  conv:ana "distinct:x" -';
  expect(parseSearch(quoteSearchWords(typed))).toMatchObject({
    required: ['secret', 'conv:ana', 'distinct:x'],
    negated: [],
    terms: [],
    distinct: undefined,
  });
});
