import { expect, test } from 'vitest';
import { loadPublicSuffixes } from './icann-domain.ts';
import { parseMarkdownLinks } from './markdown-links.ts';

const link = (text: string, url: string) => ({ type: 'link', text, url });

test.each([
  ['see [a b](https://x.example/(1)) now', ['see ', link('a b', 'https://x.example/(1)'), ' now']],
  ['[a](<https://x.example/b)c>)', [link('a', 'https://x.example/b)c')]],
  ['![a](https://x.example/1.png)', ['https://x.example/1.png']],
  [String.raw`\![a](https://x.example/)`, [String.raw`\!`, link('a', 'https://x.example/')]],
  [String.raw`\[a [b](https://x.example/)`, [String.raw`\[a `, link('b', 'https://x.example/')]],
  ['[a](javascript:alert(1))', ['[a](javascript:alert(1))']],
  ['[a](HTTPS://x.example/) [b\nc](https://x.example/)', ['[a](HTTPS://x.example/) [b\nc](https://x.example/)']],
  ['[](https://x.example/)', ['[](https://x.example/)']],
])('parseMarkdownLinks(%j)', (text, pieces) => {
  expect(parseMarkdownLinks(text).map((piece) => (piece.type === 'text' ? piece.value : piece))).toEqual(pieces);
});

test.each([
  ['bank.com', 'https://evil.example/', 'spoof'],
  ['www.bank.com', 'https://bank.com/login', 'link'],
  ['the notes.txt of v1.2', 'https://evil.example/', 'link'],
  ['http://notes.txt', 'https://evil.example/', 'spoof'],
  ['bank．com', 'https://evil.example/', 'spoof'],
  ['bank\u200B.\u2060com', 'https://evil.example/', 'spoof'],
  ['bank․com', 'https://evil.example/', 'spoof'],
  ['bücher.com', 'https://xn--bcher-kva.com/', 'link'],
  ['bаnk.com', 'https://bank.com/', 'spoof'], // With a Cyrillic "а".
  // These letters of other scripts look like "com", but no such suffix exists.
  ['bank.сom', 'https://evil.example/', 'spoof'],
  ['ВАNK.СОМ', 'https://evil.example/', 'spoof'],
  ['bank.ϲοm/login', 'https://evil.example/', 'spoof'],
  ['bankꓸcom', 'https://evil.example/', 'spoof'],
  ['httрs://bank.example', 'https://evil.example/', 'spoof'],
  ['bank.сom', 'https://bank.com/', 'link'],
  ['См.также и т.д.', 'https://evil.example/', 'link'],
  ['bank.com', 'https://bank.com@evil.example/', 'spoof'],
  ['बैंक.भारत', 'https://evil.example/', 'spoof'],
  ['bank.photography', 'https://evil.example/', 'spoof'],
  ['a word', 'https://[/', 'spoof'],
])('parseMarkdownLinks reads [%s](%s) as a %s', async (text, url, type) => {
  await loadPublicSuffixes();
  expect(parseMarkdownLinks(`[${text}](${url})`)[0]?.type).toBe(type);
});
