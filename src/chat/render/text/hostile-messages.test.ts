// Messages that try to freeze the page, run code in it or deceive people.
import { array, assert, constantFrom, property } from 'fast-check';
import { naddrEncode, npubEncode } from 'nostr-tools/nip19';
import { afterEach, expect, test } from 'vitest';
import { countSearchedCharacters } from './count-searched-characters.fixture.ts';
import { ENDLESS_FRAGMENTS, endlessText } from './endless-texts.fixture.ts';
import { maskCodeSpans } from './markdown/inline-code.ts';
import { parseInlineMarkdown } from './markdown/parse-inline-markdown.ts';
import { renderTokenCache } from './render-token-cache.ts';
import { tokenizeContent } from './tokenize-content.ts';
import type { MessageToken } from './types.ts';

const KEY = 'ab'.repeat(32);
const SCRIPT = 'javascript:alert(1)//';

afterEach(() => renderTokenCache.clear());

function tokenize(content: string, tags: string[][] = []): readonly MessageToken[] {
  renderTokenCache.clear();
  return tokenizeContent({ id: KEY, pubkey: KEY, kind: 9, tags, content }, undefined, false, true);
}

/** All texts in the tokens that are used as URLs. */
function addressesIn(value: unknown, field = ''): string[] {
  if (typeof value === 'string') return /^(?:url|sourceUrl|path|thumb|thumbnail|fallbacks)$/.test(field) ? [value] : [];
  if (Array.isArray(value)) return value.flatMap((item) => addressesIn(item, field));
  return Object.entries(value ?? {}).flatMap(([name, item]) => addressesIn(item, name));
}

const SAFE = /^(?:https?:\/\/|wss?:\/\/|magnet:\?|nsite:\/\/|(?:nostr:|@)?naddr1|\/(?![/\\]))/i;

test('a javascript: URL in any field never becomes the URL of a token', () => {
  const fields = ['url', 'm', 'thumb', 'image', 'fallback', 'name', 'alt', 'dim', 'blurhash', 'webxdc'];
  const tags = [
    ['imeta', ...fields.map((field) => `${field} ${SCRIPT}`)],
    ['imeta', 'url https://a.example/1', ...fields.slice(1).map((field) => `${field} ${SCRIPT}`)],
    ['imeta', 'url https://a.example/2', 'm image/png', `thumb ${SCRIPT}`, `fallback ${SCRIPT}`],
  ];
  const content = `${SCRIPT} [a](${SCRIPT}) ![a](${SCRIPT}) <${SCRIPT}> <img src=x onerror=alert(1)> wss://${SCRIPT}'x
    https://a.example/"onclick="alert(1) data:text/html,<script>alert(1)</script> a.com/${SCRIPT}`;
  const tokens = tokenize(content, tags);
  const addresses = addressesIn(tokens);
  expect(addresses.length).toBeGreaterThan(3);
  expect(addresses.filter((address) => !SAFE.test(address) || /[\s"<>]/.test(address))).toEqual([]);
});

const FRAGMENTS = [
  ['a', ' ', '\n', '\r', '\t', '\\', '`', '```', '~~~\n', '$', '$$', '*', '**', '_', '__', '~~', '||', '|', '-', '#'],
  ['> ', '>>> ', '- ', '1. ', '-|-\n', '===\n', '[', ']', '(', ')', '](', '![', '<', '>', '"', "'", '.', ',', '!', '@'],
  ['https://', 'a.com/', 'a.example', '/invite/', '/gift/', '?invite=', '%E0%A4%A', '\uD800', '\u202E', '\uE000', '😀'],
  [SCRIPT, 'magnet:?xt=urn:btih:a', 'nsite://', 'wss://a.example', "'b", 'lnbc1q', 'cashuA', 'eyJ0b2tlbiI6W119eyJ'],
  [npubEncode(KEY), naddrEncode({ kind: 39000, pubkey: KEY, identifier: '\u0000', relays: ['a.example'] }), 'nostr:'],
].flat();

test('no mixture of markdown, links and ids throws or yields an unsafe URL', () => {
  const messages = array(constantFrom(...FRAGMENTS), { maxLength: 40 });
  assert(
    property(messages, (fragments) => {
      const content = fragments.join('');
      const tokens = tokenize(content, [['imeta', `url ${content}`]]);
      parseInlineMarkdown([content]);
      expect(maskCodeSpans(content)).toHaveLength(content.length);
      expect(addressesIn(tokens).filter((address) => !SAFE.test(address))).toEqual([]);
      expect(JSON.stringify(tokens)).not.toContain('\u202E');
    }),
    { numRuns: 3000, seed: 1 },
  );
});

test('a message with thousands of elements yields fewer than 5,000 tokens, and keeps its end', () => {
  const mentions = (count: number) => `${npubEncode(KEY)} `.repeat(count).trim();
  expect(tokenize(mentions(900)).filter(({ type }) => type === 'mention')).toHaveLength(900);
  const fragments = ['#a ', '`a` ', '[a](https://a.example/) ', '> a\nb\n', '- a\n', '|a|b|\n|-|-|\n|a|b|\n\n', '*a* '];
  for (const content of [mentions(1500), ...fragments.map((fragment) => fragment.repeat(5000))]) {
    const tokens = tokenize(`${content}the end`);
    const text = JSON.stringify(tokens);
    expect(text.split('"type"').length).toBeLessThan(5_000);
    expect(text).toContain('the end');
    expect(text.slice(0, 200)).not.toContain('"isPlain"');
  }
  expect(parseInlineMarkdown(['*a* '.repeat(10_000)])).toHaveLength(2000);
  const images = Array.from({ length: 1500 }, (_, index) => ['imeta', `url https://a.example/${index}`]);
  expect(tokenize('a', images).length).toBeLessThan(250);
});

// A text eight times as long may cause eight times as many searched characters; starting over at each character would
// cause 64 times as many. `npm run bench endless` measures the work within regular expressions.
test.each(ENDLESS_FRAGMENTS.map((fragment) => [fragment]))(
  'the number of searched characters grows linearly for repeated %j',
  (fragment) => {
    const [short, long] = [5000, 40_000].map((length) => countSearchedCharacters(endlessText(fragment, length)));
    expect(long! / short!).toBeLessThan(16);
  },
);
