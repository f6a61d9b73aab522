import { expect, test } from 'vitest';
import { splitByQuery } from './highlighted-text.tsx';

test.each([
  ['The ladder, THE roof', ' the ', ['', 'The', ' ladder, ', 'THE', ' roof']],
  ['a.b (axb)', 'a.b', ['', 'a.b', ' (axb)']],
  ['anything', '  ', ['anything']],
])('splitByQuery splits %j at each match of %j', (text, query, pieces) =>
  expect(splitByQuery(text, query)).toEqual(pieces),
);
