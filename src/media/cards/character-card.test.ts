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
  ['the newest card', [oldCard, newCard, IEND], 'Zoë 3'],
  ['the older card if the newest is damaged', [textChunk('ccv3', '%'), oldCard, IEND], 'Zoë'],
  ['a card in a file that is truncated after it', [oldCard, IEND.slice(0, 9)], 'Zoë'],
  [
    'no card under an unknown keyword',
    [textChunk('c'.repeat(80), cardText({ name: 'Zoë', first_mes: '' })), IEND],
    undefined,
  ],
])('readCharacterCard reads %s', (_, chunks, name) =>
  expect(readCharacterCard(join(START, ...chunks))?.name).toBe(name),
);

test('readCharacterCard ignores a card larger than maxChunkBytes', () => {
  const picture = join(START, oldCard, IEND);
  expect(readCharacterCard(picture, { maxChunkBytes: 20 })).toBeUndefined();
  expect(readCharacterCard(picture, { maxChunkBytes: Infinity })?.first_mes).toBe(' Hi ');
});

test('stripPngMetadataKeepCard removes all metadata except the character cards', () => {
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
  ['in an array', [{ name: 'Zoë', description: 'text' }]],
])('parseCharacterCardJson rejects a card %s', (_, json) => expect(parseCharacterCardJson(json)).toBeUndefined());

test('parseCharacterCardJson omits fields of the wrong type', () => {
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
])('isPngSource for %s of type %s: %s', (url, mime, isPng) => expect(isPngSource(url, mime)).toBe(isPng));

test('loadCharacterCard fetches an image once, and again after a failure', async () => {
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
