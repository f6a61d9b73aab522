import { expect, test, vi } from 'vitest';
import { bytesToBase64 } from '#src/core/base64.ts';
import { join, pngChunk, secret, secretsIn } from '../metadata/media-files.fixture.ts';
import { readCharacterCard, stripPngMetadataKeepCard } from './character-card.ts';
import { isPngSource } from './is-png-source.ts';
import { loadCharacterCard } from './load-character-card.ts';
import { parseCharacterCardJson } from './parse-character-card.ts';

const START = join('\x89PNG\r\n\x1a\n', pngChunk('IHDR', 'SIZE'));
const IEND = pngChunk('IEND');

const cardText = (card: unknown) => bytesToBase64(new TextEncoder().encode(JSON.stringify(card)));
const textChunk = (keyword: string, text: string) => pngChunk('tEXt', keyword, [0], text);

const oldCard = textChunk('chara', cardText({ name: ' Zoë ', first_mes: ' Hi ' }));
const newCard = textChunk('ccv3', cardText({ spec: 'chara_card_v3', data: { name: 'Zoë 3' } }));

test.each([
  ['the newest', [oldCard, newCard, IEND], 'Zoë 3'],
  ['the older one when the newest is broken', [textChunk('ccv3', '%'), oldCard, IEND], 'Zoë'],
  ['one in a file that breaks off behind it', [oldCard, IEND.slice(0, 9)], 'Zoë'],
  ['none of another name', [textChunk('c'.repeat(80), cardText({ name: 'Zoë', first_mes: '' })), IEND], undefined],
])('of the cards in a picture, %s is read', (_, chunks, name) =>
  expect(readCharacterCard(join(START, ...chunks))?.name).toBe(name),
);

test('a card that is too large is read only for its owner', () => {
  const picture = join(START, oldCard, IEND);
  expect(readCharacterCard(picture, { maxChunkBytes: 20 })).toBeUndefined();
  expect(readCharacterCard(picture, { maxChunkBytes: Infinity })?.first_mes).toBe(' Hi ');
});

test('a picture leaves with its card and nothing else', () => {
  const extension = textChunk('chara_ext-voice', 'data');
  const notes = [
    textChunk('Software', secret('program')),
    pngChunk('iTXt', secret('xmp')),
    pngChunk('tIME', secret('time')),
  ];
  const picture = join(START, ...notes, oldCard, pngChunk('IDAT', 'PIXELS'), extension, newCard, IEND, secret('tail'));
  const stripped = stripPngMetadataKeepCard(picture)!;
  expect(secretsIn(stripped)).toEqual([]);
  expect(stripped).toEqual(join(START, oldCard, pngChunk('IDAT', 'PIXELS'), extension, newCard, IEND));
  expect(stripPngMetadataKeepCard(picture.slice(0, -20))).toBeUndefined();
});

test.each([
  ['without a name', { description: 'text' }],
  ['with a blank name', { spec: 'chara_card_v2', data: { name: ' ' } }],
  ['with a name only', { name: 'Zoë', spec: 'chara_card_v2', data: [] }],
  ['that is a list', [{ name: 'Zoë', description: 'text' }]],
])('a card %s is none', (_, json) => expect(parseCharacterCardJson(json)).toBeUndefined());

test('fields of the wrong kind are left out', () => {
  const data = {
    name: 'Zoë',
    creator: 7,
    tags: 'one',
    alternate_greetings: [1, 'Hi', 'Hello'],
    character_book: {
      name: [],
      entries: [
        { content: 'Lore', comment: 'Note', keys: ['a', 2], enabled: 'no', insertion_order: '1' },
        { keys: [] },
        null,
      ],
    },
  };
  expect(parseCharacterCardJson({ spec: 'chara_card_v2', data })).toEqual({
    spec: 'v2',
    name: 'Zoë',
    tags: [],
    alternate_greetings: ['Hi', 'Hello'],
    character_book: { entries: [{ content: 'Lore', name: 'Note', keys: ['a'], enabled: true }] },
  });
});

test.each([
  ['https://a.example/PIC.PNG?size=1', undefined, true],
  ['https://a.example/pic.png', 'image/jpeg', false],
  ['https://a.example/pic', 'Image/PNG', true],
  ['https://a.example/pic.png#x', 'application/octet-stream', true],
  ['https://a.example/pic?name=x.png', undefined, false],
])('%s of type %s is a PNG: %s', (url, mime, isPng) => expect(isPngSource(url, mime)).toBe(isPng));

test('a picture is fetched once for its card, and again when that has failed', async () => {
  const answers = [new Response('', { status: 500 }), new Response(join(START, oldCard, IEND)), new Response('late')];
  const fetched = vi.fn<typeof fetch>(async () => answers.shift()!);
  vi.stubGlobal('fetch', fetched);
  const url = 'https://a.example/zoe.png';
  const load = async () => (await loadCharacterCard(url, { sources: [url], servers: [], encryption: undefined }))?.name;
  expect(await load()).toBeUndefined();
  expect(await Promise.all([load(), load()])).toEqual(['Zoë', 'Zoë']);
  expect(await load()).toBe('Zoë');
  expect(fetched).toHaveBeenCalledTimes(2);
  vi.unstubAllGlobals();
});
