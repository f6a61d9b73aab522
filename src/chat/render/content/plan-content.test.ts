import { expect, test } from 'vitest';
import type { MessageToken } from '#src/chat/render/text/types.ts';
import { imagesOf } from './pictures/images-of.ts';
import { formGalleries, headOf, isLongContent } from './plan-content.ts';

const image = (name: string): MessageToken => ({ type: 'image-embed', url: `https://pictures.example/${name}` });
const file: MessageToken = { type: 'file-embed', url: 'https://files.example/a.zip' };
const text = (value: string): MessageToken => ({ type: 'text', value });

test('formGalleries groups adjacent images, and imagesOf returns the images of all groups', () => {
  const tokens = formGalleries([image('a'), image('b'), image('c'), text('and'), image('d')]);
  expect(tokens.map(({ type }) => type)).toEqual(['image-gallery', 'text', 'image-embed']);
  expect(imagesOf(tokens).map(({ url }) => url.at(-1))).toEqual(['a', 'b', 'c', 'd']);
});

test.each([
  ['600 letters', 'a'.repeat(600), false],
  ['601 letters', 'a'.repeat(601), true],
  ['9 lines', 'a\n'.repeat(8), false],
  ['10 lines', 'a\n'.repeat(9), true],
])('isLongContent for a message of %s', (_, content, isLong) =>
  expect(isLongContent(content, [text(content)])).toBe(isLong),
);

test.each([
  [9, false],
  [10, true],
])('isLongContent for a message with %i files', (count, isLong) =>
  expect(isLongContent('', Array<MessageToken>(count).fill(file))).toBe(isLong),
);

test('headOf returns a short message unchanged', () => {
  const tokens = [text('hello'), image('a')];
  expect(headOf(tokens)).toBe(tokens);
});

const mention: MessageToken = { type: 'mention', pubkey: 'a'.repeat(64) };
const many = <Item>(item: Item): Item[] => Array.from({ length: 1_000 }, () => item);

test.each<[string, MessageToken[]]>([
  ['letters', [text('a'.repeat(40_000))]],
  ['mentions', many(mention)],
  ['files', many(file)],
  ['code', [{ type: 'code-block', code: 'a'.repeat(40_000) }]],
  ['a quote', [{ type: 'quote', tokens: [{ type: 'quote', tokens: many(mention) }] }]],
  ['a list', [{ type: 'list', ordered: false, start: 1, items: many([mention]) }]],
  ['a table', [{ type: 'table', align: [], header: [[mention], [mention]], rows: many([[mention], [mention]]) }]],
])('headOf limits the size of a message made of %s', (_, tokens) => {
  expect(JSON.stringify(headOf(tokens)).length).toBeLessThan(22_000);
});
