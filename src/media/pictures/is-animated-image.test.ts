import { expect, test } from 'vitest';
import { isAnimatedImage } from './is-animated-image.ts';

const bytes = (text: string) => Uint8Array.from(text, (letter) => letter.charCodeAt(0));

test.each([
  ['image/gif', '', true],
  ['image/webp', `${'.'.repeat(30)}ANIM`, true],
  ['image/webp', `${'.'.repeat(30)}VP8 `, false],
  ['image/webp', `${'.'.repeat(1_021)}ANIM`, false],
  ['image/png', `${'.'.repeat(37)}acTL....IDAT`, true],
  ['image/png', `${'.'.repeat(37)}IDAT....acTL`, false],
  ['image/jpeg', `${'.'.repeat(30)}ANIM`, false],
])('isAnimatedImage for %s with the data %s: %s', (mime, text, moves) =>
  expect(isAnimatedImage(mime, bytes(text))).toBe(moves),
);
