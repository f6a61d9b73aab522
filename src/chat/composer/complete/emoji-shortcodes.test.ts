import { expect, test } from 'vitest';
import { loadEmojiData, loadedEmojiData } from './emoji-data.ts';
import { completeTypedShortcode, findShortcodeStart } from './emoji-shortcodes.ts';
import { searchEmojiShortcodes } from './search-emoji-shortcodes.ts';

const NONE = new Set<string>();

test('the first name is left as typed and loads the data for the next', async () => {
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
])('the shortcode before the end of %j opens at %i', (text, start) =>
  expect(findShortcodeStart(text, text.length)).toBe(start),
);

test.each([
  ['hi :Satisfied:', '😆'],
  [':+1:', '👍'],
  [':party:', undefined],
  [':nothing_like_it:', undefined],
  [':constructor:', undefined],
  ['a:wave:', undefined],
  ['::', undefined],
  [':wave', undefined],
])('%j ends in %s', (text, replacement) => {
  const excluded = new Set(['party']);
  expect(completeTypedShortcode(text, text.length, excluded)?.replacement).toBe(replacement);
});

test('custom emoji come first, then the better match, at most eight', () => {
  const custom = ['blobwave', 'Wave', 'waver', 'cat'].map((shortcode) => ({ shortcode, url: 'https://e.example' }));
  const found = searchEmojiShortcodes('wave', custom, loadedEmojiData());
  expect(found.map(({ id }) => id).slice(0, 4)).toEqual(['custom:Wave', 'custom:waver', 'custom:blobwave', 'wave']);
  expect(searchEmojiShortcodes('heart', custom, loadedEmojiData())).toHaveLength(8);
  expect(searchEmojiShortcodes('wave', custom, undefined)).toHaveLength(3);
  expect(searchEmojiShortcodes('', custom, loadedEmojiData())).toEqual([]);
});
