import { expect, test } from 'vitest';
import { loadEmojiData, loadedEmojiData } from './emoji-data.ts';
import { completeTypedShortcode, findShortcodeStart } from './emoji-shortcodes.ts';
import { searchEmojiShortcodes } from './search-emoji-shortcodes.ts';

const NONE = new Set<string>();

test('completeTypedShortcode returns null until the emoji data has loaded', async () => {
  expect(completeTypedShortcode(':wave:', 6, NONE)).toBeNull();
  await loadEmojiData();
  expect(completeTypedShortcode(':wave:', 6, NONE)).toEqual({ start: 0, end: 6, replacement: '👋' });
});

test.each([
  ['a :wa', 2],
  ['a:wa', -1],
  ['10:30', -1],
  ['é:wa', -1],
  ['(:wa', 1],
  [':wave: x', -1],
  [':wa:', 0],
])('findShortcodeStart(%j) returns %i', (text, start) => expect(findShortcodeStart(text, text.length)).toBe(start));

test.each([
  ['hi :Satisfied:', '😆'],
  [':+1:', '👍'],
  [':party:', undefined],
  [':nothing_like_it:', undefined],
  [':constructor:', undefined],
  ['a:wave:', undefined],
  ['::', undefined],
  [':wave', undefined],
])('completeTypedShortcode(%j) returns %s', (text, replacement) => {
  const excluded = new Set(['party']);
  expect(completeTypedShortcode(text, text.length, excluded)?.replacement).toBe(replacement);
});

test('searchEmojiShortcodes returns custom emoji first, then the best matches, at most eight', () => {
  const custom = ['blobwave', 'Wave', 'waver', 'cat'].map((shortcode) => ({ shortcode, url: 'https://e.example' }));
  const found = searchEmojiShortcodes('wave', custom, loadedEmojiData());
  expect(found.map(({ id }) => id).slice(0, 4)).toEqual(['custom:Wave', 'custom:waver', 'custom:blobwave', 'wave']);
  expect(searchEmojiShortcodes('heart', custom, loadedEmojiData())).toHaveLength(8);
  expect(searchEmojiShortcodes('wave', custom, undefined)).toHaveLength(3);
  expect(searchEmojiShortcodes('', custom, loadedEmojiData())).toEqual([]);
});
