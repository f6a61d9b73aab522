import { expect, test } from 'vitest';
import { mediaTagsForContent, removeUrlsFromText } from './forwarded-media.ts';

const [A, B] = ['https://media.example/a', 'https://media.example/b'] as const;
const picture = ['imeta', `url ${A}`, 'm image/png'];
const wave = ['emoji', 'wave', 'https://pics.example/wave.png'];

test.each([
  ['what it names, each once', 9, `${A} :wave:`, undefined, [picture, picture, wave, ['p', 'x']], [picture, wave]],
  ['only what is left of it', 9, `${A} :wave:`, 'hi', [picture, wave], []],
  [
    'the description of a message that is a file',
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
  ['nothing for a file that nothing is known of', 15, B, undefined, [], []],
])('a forwarded message takes along %s', (_, kind, content, part, tags, taken) =>
  expect(mediaTagsForContent({ kind, content, tags }, part)).toEqual(taken),
);

test.each([
  ['a line that held only a file goes', `one\n${A}\ntwo`, 'one\ntwo'],
  ['the words around one close up', `see ${A} and ${B} there`, 'see and there'],
  ['paragraphs stay apart', `one\n\n\n\n${A}\ntwo`, 'one\n\ntwo'],
])('%s', (_, text, left) => expect(removeUrlsFromText(text, [A, B])).toBe(left));
