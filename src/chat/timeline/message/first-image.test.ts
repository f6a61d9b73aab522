import { expect, test } from 'vitest';
import { firstImageOf } from './first-image.ts';

const P = 'https://pics.example';
const imeta = (url: string, ...more: string[]) => ['imeta', `url ${url}`, ...more];

test.each([
  ['the attached image with its metadata', 9, `${P}/b.png`, [imeta(`${P}/1`, 'm image/webp', 'dim 4x3')], `${P}/1 4x3`],
  [
    'the first image among several files',
    9,
    '',
    [imeta(`${P}/a.mp4`), imeta(`${P}/b.png`), imeta(`${P}/c.png`)],
    `${P}/b.png`,
  ],
  [
    'nothing if the first image is a spoiler',
    9,
    `${P}/c.png`,
    [imeta(`${P}/b.png`, 'content-warning spoiler'), imeta(`${P}/c.png`)],
    '',
  ],
  ['an image URL in the text, with its query', 9, `see\n${P}/a.html ${P}/b.png?w=2`, [], `${P}/b.png?w=2`],
  [
    'the image of a file message',
    15,
    ` ${P}/1 `,
    [
      ['file-type', 'image/png'],
      ['dim', '2x1'],
    ],
    `${P}/1 2x1`,
  ],
  ['the image beside another file', 15, `${P}/a.pdf`, [imeta(`${P}/b.png`)], `${P}/b.png`],
  ['nothing for a text without a URL', 9, 'a.png', [], ''],
])('firstImageOf returns %s', (_, kind, content, tags, shown) => {
  const image = firstImageOf({ kind, content, tags });
  expect([image?.url, image?.dim].filter(Boolean).join(' ')).toBe(shown);
});
