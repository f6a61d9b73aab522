import { expect, test } from 'vitest';
import { activeFilterCount, EMPTY_SEARCH_FILTERS, isSearchActive, searchDateRange } from './search-filters.ts';
import { applyQueryTokens, removeQueryToken, searchFreeText, tokenAtCaret } from './search-tokens.ts';
import { parseSearchDate } from './search-date.ts';

const nowMs = new Date(2024, 2, 1, 0, 30).getTime();
const apply = (query: string) => {
  const applied = applyQueryTokens({ ...EMPTY_SEARCH_FILTERS, query }, nowMs);
  const changed = Object.entries(applied).filter(
    ([name, value]) => value !== EMPTY_SEARCH_FILTERS[name as keyof typeof applied],
  );
  return Object.fromEntries(changed);
};

test.each([
  ['has:image tower', { media: 'images', query: 'tower' }],
  ['red HAS:Videos  tower', { media: 'videos', query: 'red tower' }],
  ['still has:image', { query: 'still has:image' }],
  ['has:sound from:ana in:news ', { query: 'has:sound from:ana in:news ' }],
  ['before:today x', { dateTo: '2024-02-29', query: 'x' }],
  ['after:yesterday x', { dateFrom: '2024-03-01', query: 'x' }],
  ['during:2024-2-9 x', { dateFrom: '2024-02-09', dateTo: '2024-02-09', query: 'x' }],
  ['during:2024-02-30 x', { query: 'during:2024-02-30 x' }],
  ['after:2024-01-01 before:2024-02-01 ', { dateFrom: '2024-01-02', dateTo: '2024-01-31' }],
])('applyQueryTokens with the query "%s"', (query, expected) => expect(apply(query)).toEqual(expected));

test.each([
  [' Today ', '2024-03-01'],
  ['yesterday', '2024-02-29'],
  ['2023-02-29', undefined],
  ['0099-1-2', '0099-01-02'],
  ['tomorrow', undefined],
])('parseSearchDate("%s")', (text, date) => expect(parseSearchDate(text, nowMs)).toBe(date));

test('tokenAtCaret finds the token at the caret, and removeQueryToken removes it', () => {
  expect(tokenAtCaret('red From:an:a tower', 9)).toEqual({ start: 4, end: 13, key: 'from', value: 'an:a' });
  expect(tokenAtCaret('red https://a.example', 21)).toEqual({ start: 4, end: 21, value: 'https://a.example' });
  expect(tokenAtCaret('red ', 4)).toEqual({ start: 4, end: 4, value: '' });
  expect(removeQueryToken('red from:a  tower', 4, 10)).toBe('red tower');
  expect(searchFreeText('  red from:a https://a.example during: ')).toBe('red https://a.example');
});

test('searchDateRange includes whole days, even if the clocks change', () => {
  const { since = 0, until = 0 } = searchDateRange({ dateFrom: '2024-03-10', dateTo: '2024-03-31' });
  expect([since, until + 1]).toEqual(
    [new Date(2024, 2, 10), new Date(2024, 3, 1)].map((date) => date.getTime() / 1000),
  );
  expect(searchDateRange(EMPTY_SEARCH_FILTERS)).toEqual({});
});

test.each([
  [{ query: 'a' }, false, 0],
  [{ query: 'from:anna' }, false, 0],
  [{ query: 'ab' }, true, 0],
  [{ channelIds: ['c'] }, false, 1],
  [{ media: 'none', dateTo: '2024-01-01', dateFrom: '2024-01-01' }, true, 2],
])('isSearchActive for %j returns %s', (fields, isActive, count) => {
  const filters = { ...EMPTY_SEARCH_FILTERS, ...fields } as typeof EMPTY_SEARCH_FILTERS;
  expect([isSearchActive(filters), activeFilterCount(filters)]).toEqual([isActive, count]);
});
