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
])('a block marked "%s" is read as %s', (name, language) => expect(resolveLanguage(name)).toBe(language));

test('code is coloured up to a length', () => {
  expect(highlightCode('js', 'let a')).toMatchObject([
    { type: 'element', properties: { className: ['hljs-keyword'] }, children: [{ type: 'text', value: 'let' }] },
    { type: 'text', value: ' a' },
  ]);
  const code = ' '.repeat(MAX_HIGHLIGHT_CHARS);
  expect([highlightCode('js', code), highlightCode('js', `${code} `)]).toEqual([[{ type: 'text', value: code }], null]);
});
