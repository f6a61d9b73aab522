import { expect, test } from 'vitest';
import { parseSearch, quoteSearchWords } from './search-language.ts';

test('what a person types becomes neither a term nor a negation', () => {
  const typed = '--secret  conv:ana "distinct:x" -';
  expect(parseSearch(quoteSearchWords(typed))).toMatchObject({
    required: ['secret', 'conv:ana', 'distinct:x'],
    negated: [],
    terms: [],
    distinct: undefined,
  });
});
