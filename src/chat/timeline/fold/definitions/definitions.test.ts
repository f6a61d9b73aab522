import { expect, test } from 'vitest';
import { buildDefinitionTags, parseStoredDefinitions } from './definition-tags.ts';
import { findDefinitionMatches } from './find-definition-matches.ts';
import { parseDefinitionTags } from './parse-definition-tags.ts';

const definition = (term: string, forms: string[] = [], meaning = 'what it means') => ({
  scope: 'personal',
  term,
  forms,
  meaning,
  version: '1',
});

test.each([
  ['Glacier and GLACIER', 'glacier', [], ['Glacier', 'GLACIER']],
  ['glaciers, preglacier, glacier_1', 'glacier', [], []],
  ['the API key rotation', 'API', [' API key ', 'API'], ['API key']],
  ['C++ or c++?', 'C++', [], ['C++', 'c++']],
  ['Straße, ÉTÉ', 'été', [''], ['ÉTÉ']],
])('findDefinitionMatches in %j for %j with the forms %j returns %j', (text, term, forms, found) => {
  const matches = findDefinitionMatches(text, { term, forms });
  expect(matches.map(({ start, end }) => text.slice(start, end))).toEqual(found);
});

test('findDefinitionMatches handles 500,000 occurrences in one text', () => {
  expect(findDefinitionMatches('a '.repeat(500_000), { term: 'a', forms: [] })).toHaveLength(500_000);
});

test.each([
  ['plain words', 'a glacier!', true],
  ['code', 'a `glacier`', false],
  ['an unclosed code block', 'a\n```\nglacier', false],
  ['a quote', '  > glacier', false],
  ['a link', '[glacier](https://a.example/(x)) https://glacier.example/glacier', false],
])('buildDefinitionTags for a term in %s', (_, text, isAttached) =>
  expect(buildDefinitionTags(text, [definition('glacier')])).toHaveLength(isAttached ? 1 : 0),
);

test('buildDefinitionTags skips definitions that exceed the size limit, and adds at most 32', () => {
  const long = definition('ice', [], 'é'.repeat(2_960));
  const [tooLong, ...others] = [definition('ice', [], 'é'.repeat(3_000)), long, definition('ice', [], 'cold'), long];
  const tags = buildDefinitionTags('ice', [tooLong!, ...others, { ...definition('ice'), scope: 'community' }]);
  expect(parseDefinitionTags(tags).map(({ meaning }) => meaning.length)).toEqual([2_960, 4]);
  expect(buildDefinitionTags('ice', Array(40).fill(definition('ice')))).toHaveLength(32);
});

test('parseDefinitionTags rejects definitions that exceed the limits', () => {
  const tagOf = (change: object) => ['ostrel-definition', JSON.stringify({ ...definition('ice'), ...change })];
  const tags = [
    tagOf({ meaning: '', more: 1 }),
    tagOf({ term: ' ' }),
    tagOf({ term: 'x'.repeat(121) }),
    tagOf({ forms: Array(51).fill('x') }),
    tagOf({ meaning: 5 }),
    ['ostrel-definition', '{'],
    ['ostrel-definition'],
    ['other', '{}'],
  ];
  expect(parseDefinitionTags(tags)).toEqual([{ ...definition('ice', [], ''), more: 1 }]);
});

test('parseStoredDefinitions returns only valid definitions by the account', () => {
  const stored = { ...definition('ice'), author: 'me', id: 'ab'.repeat(32) };
  const texts = [{}, { author: 'ann' }, { id: 'AB'.repeat(32) }, { meaning: ' ' }, { version: '' }].map((change) =>
    JSON.stringify({ ...stored, ...change }),
  );
  expect(parseStoredDefinitions([...texts, '{'], 'me')).toEqual([stored]);
  expect(parseStoredDefinitions(texts, undefined)).toEqual([]);
});
