import { expect, test } from 'vitest';
import { firstImageOf } from './first-image.ts';

const P = 'https://pics.example';
const imeta = (url: string, ...more: string[]) => ['imeta', `url ${url}`, ...more];

test.each([
  [
    'the attached one, as its tag describes it',
    9,
    `${P}/b.png`,
    [imeta(`${P}/1`, 'm image/webp', 'dim 4x3')],
    `${P}/1 4x3`,
  ],
  ['the first of several files', 9, '', [imeta(`${P}/a.mp4`), imeta(`${P}/b.png`), imeta(`${P}/c.png`)], `${P}/b.png`],
  [
    'nothing behind a spoiler',
    9,
    `${P}/c.png`,
    [imeta(`${P}/b.png`, 'content-warning spoiler'), imeta(`${P}/c.png`)],
    '',
  ],
  ['the one that the text links to, with its query', 9, `see\n${P}/a.html ${P}/b.png?w=2`, [], `${P}/b.png?w=2`],
  [
    'a message that is a picture',
    15,
    ` ${P}/1 `,
    [
      ['file-type', 'image/png'],
      ['dim', '2x1'],
    ],
    `${P}/1 2x1`,
  ],
  ['the picture beside another file', 15, `${P}/a.pdf`, [imeta(`${P}/b.png`)], `${P}/b.png`],
  ['nothing in a text', 9, 'a.png', [], ''],
])('a preview shows %s', (_, kind, content, tags, shown) => {
  const image = firstImageOf({ kind, content, tags });
  expect([image?.url, image?.dim].filter(Boolean).join(' ')).toBe(shown);
});
