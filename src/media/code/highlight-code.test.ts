import { expect, test } from 'vitest';
import { highlightCode, MAX_HIGHLIGHT_CHARS, resolveLanguage } from './highlight-code.ts';

test.each([
  [' NODE ', 'javascript'],
  ['svg', 'xml'],
  ['ex', 'elixir'],
  ['Python', 'python'],
  ['klingon', undefined],
  ['constructor', undefined],
  ['', undefined],
])('resolveLanguage reads "%s" as %s', (name, language) => expect(resolveLanguage(name)).toBe(language));

test('highlightCode returns null for code longer than MAX_HIGHLIGHT_CHARS', () => {
  expect(highlightCode('js', 'let a')).toMatchObject([
    { type: 'element', properties: { className: ['hljs-keyword'] }, children: [{ type: 'text', value: 'let' }] },
    { type: 'text', value: ' a' },
  ]);
  const code = ' '.repeat(MAX_HIGHLIGHT_CHARS);
  expect([highlightCode('js', code), highlightCode('js', `${code} `)]).toEqual([[{ type: 'text', value: code }], null]);
});
