import { expect, test } from 'vitest';
import { mediaTagsForContent, removeUrlsFromText } from './forwarded-media.ts';

const [A, B] = ['https://media.example/a', 'https://media.example/b'] as const;
const picture = ['imeta', `url ${A}`, 'm image/png'];
const wave = ['emoji', 'wave', 'https://pics.example/wave.png'];

test.each([
  [
    'each tag that the content uses, once',
    9,
    `${A} :wave:`,
    undefined,
    [picture, picture, wave, ['p', 'x']],
    [picture, wave],
  ],
  ['no tags that the forwarded part does not use', 9, `${A} :wave:`, 'hi', [picture, wave], []],
  [
    'an imeta tag for a file message',
    15,
    B,
    undefined,
    [
      ['file-type', 'video/mp4'],
      ['x', 'ab'],
      ['decryption-key', 'cd'],
    ],
    [['imeta', `url ${B}`, 'm video/mp4', 'x ab', 'decryption-key cd']],
  ],
  ['no tags for a file message without metadata', 15, B, undefined, [], []],
])('mediaTagsForContent returns %s', (_, kind, content, part, tags, taken) =>
  expect(mediaTagsForContent({ kind, content, tags }, part)).toEqual(taken),
);

test.each([
  ['removes a line that held only a URL', `one\n${A}\ntwo`, 'one\ntwo'],
  ['leaves one space between the words around a URL', `see ${A} and ${B} there`, 'see and there'],
  ['keeps paragraphs apart', `one\n\n\n\n${A}\ntwo`, 'one\n\ntwo'],
])('removeUrlsFromText %s', (_, text, left) => expect(removeUrlsFromText(text, [A, B])).toBe(left));
