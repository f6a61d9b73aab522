// Messages made to stop the page, to run something in it, or to lead people elsewhere.
import { array, assert, constantFrom, property } from 'fast-check';
import { naddrEncode, npubEncode } from 'nostr-tools/nip19';
import { afterEach, expect, test } from 'vitest';
import { maskCodeSpans } from './markdown/inline-code.ts';
import { parseInlineMarkdown } from './markdown/parse-inline-markdown.ts';
import { renderTokenCache } from './render-token-cache.ts';
import { buildTextMentionIndex, splitTextMentions } from './text-mentions.ts';
import { tokenizeContent } from './tokenize-content.ts';
import type { MessageToken } from './types.ts';

const KEY = 'ab'.repeat(32);
const SCRIPT = 'javascript:alert(1)//';

afterEach(() => renderTokenCache.clear());

function tokenize(content: string, tags: string[][] = []): readonly MessageToken[] {
  renderTokenCache.clear();
  return tokenizeContent({ id: KEY, pubkey: KEY, kind: 9, tags, content }, undefined, false, true);
}

/** Every text in the tokens that some element takes as an address. */
function addressesIn(value: unknown, field = ''): string[] {
  if (typeof value === 'string') return /^(?:url|sourceUrl|path|thumb|thumbnail|fallbacks)$/.test(field) ? [value] : [];
  if (Array.isArray(value)) return value.flatMap((item) => addressesIn(item, field));
  return Object.entries(value ?? {}).flatMap(([name, item]) => addressesIn(item, name));
}

const SAFE = /^(?:https?:\/\/|wss?:\/\/|magnet:\?|nsite:\/\/|(?:nostr:|@)?naddr1|\/(?![/\\]))/i;

test('a script in every field stays where nothing runs it', () => {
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

test('no mixture of marks, links and codes breaks anything', () => {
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

test('a message with more links than anybody reads stays as it was written', () => {
  const mentions = (count: number) => `${npubEncode(KEY)} `.repeat(count).trim();
  expect(tokenize(mentions(900)).filter(({ type }) => type === 'mention')).toHaveLength(900);
  const fragments = ['#a ', '- a\n', '- a\n\n', '`a` ', '[a](https://a.example/) ', '> a\nb\n', '***\n'];
  for (const content of [mentions(1500), ...fragments.map((fragment) => fragment.repeat(2000).trim())]) {
    expect(tokenize(content)).toEqual([{ type: 'text', value: content }]);
  }
  expect(parseInlineMarkdown(['*a* '.repeat(10_000)])).toHaveLength(2000);
  const images = Array.from({ length: 1500 }, (_, index) => ['imeta', `url https://a.example/${index}`]);
  expect(tokenize('a', images)).toHaveLength(1);
});

// Eight times the text may take eight times as long, with room for a busy machine; a search that starts over at each
// character would take 64 times as long.
test.each(
  [
    ['`', '``` ', '~~~a\n', '[', '![', '[a](', '](http://a', '![](http://a', 'a.', 'a.bc/ ', '/', '$', '$a ', '$$\n'],
    ['*', '** ', '*a', '_a', '||', '\\', '> ', '>', '- - ', '  - a\n', '|', '|-|\n', '#', '# ', '#a-', '@', '@a ', ' '],
    ['npub1q', 'lnbc1', 'cashuA', 'https://', 'https://a.b?', 'magnet:?', 'http://a)', '?invite=..', '=', '\n', '.'],
  ]
    .flat()
    .map((fragment) => [fragment]),
)('%j over and over takes no longer for each character', (fragment) => {
  const index = buildTextMentionIndex([[KEY, { name: fragment.repeat(10), display_name: 'a'.repeat(60) }]]);
  const read = (length: number) => {
    const content = `[${fragment.repeat(length / fragment.length)}x](https://a.example/) ${fragment.repeat(length / fragment.length)}x`;
    const start = performance.now();
    tokenize(content);
    parseInlineMarkdown([content]);
    splitTextMentions(content, index);
    return performance.now() - start;
  };
  const quickest = (length: number) => Math.min(...Array.from({ length: 5 }, () => read(length)));
  // Another program may take the processor away for a moment, but not each time.
  const growth = () => quickest(40_000) / Math.max(quickest(5000), 0.05);
  const isLinear = () => growth() < 32;
  expect(isLinear() || isLinear() || isLinear() || isLinear()).toBe(true);
});
