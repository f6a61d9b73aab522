import '#src/styles/fonts.ts';
import { expect, test } from 'vitest';

const SIZE = '100px';
const pen = document.createElement('canvas').getContext('2d')!;

function widthOf(text: string, faces: string): number {
  pen.font = `${SIZE} ${faces}`;
  return pen.measureText(text).width;
}

test('emoji of several signs are drawn as one, and digits and words by the face of the text', async () => {
  const faces = '"OSTREL Twemoji Flags", "OSTREL Twemoji"';
  await Promise.all(['😀', '🇵🇹'].map((emoji) => document.fonts.load(`${SIZE} ${faces}`, emoji)));
  const joined = ['🤷‍♂️', '🤦🏽‍♀️', '❤️‍🔥', '🏳️‍🌈', '👩‍👩‍👧', '👩🏽‍❤️‍💋‍👨🏻', '🇵🇹', '🏴󠁧󠁢󠁳󠁣󠁴󠁿', '👋🏽', '☺️'];
  const whole = widthOf('😀', faces);
  expect(joined.filter((emoji) => widthOf(emoji, faces) !== whole)).toEqual([]);
  expect(widthOf('0123 *# ok ©', `${faces}, monospace`)).toBe(widthOf('0123 *# ok ©', 'monospace'));
});
