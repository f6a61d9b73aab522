import '#src/styles/fonts.ts';
import { expect, test } from 'vitest';

const SIZE = '100px';
const pen = document.createElement('canvas').getContext('2d')!;

function widthOf(text: string, fonts: string): number {
  pen.font = `${SIZE} ${fonts}`;
  return pen.measureText(text).width;
}

test('the emoji font renders a joined emoji as one glyph, and leaves digits and words to the text font', async () => {
  const fonts = '"OSTREL Twemoji Flags", "OSTREL Twemoji"';
  await Promise.all(['😀', '🇵🇹'].map((emoji) => document.fonts.load(`${SIZE} ${fonts}`, emoji)));
  const joined = ['🤷‍♂️', '🤦🏽‍♀️', '❤️‍🔥', '🏳️‍🌈', '👩‍👩‍👧', '👩🏽‍❤️‍💋‍👨🏻', '🇵🇹', '🏴󠁧󠁢󠁳󠁣󠁴󠁿', '👋🏽', '☺️'];
  const whole = widthOf('😀', fonts);
  expect(joined.filter((emoji) => widthOf(emoji, fonts) !== whole)).toEqual([]);
  expect(widthOf('0123 *# ok ©', `${fonts}, monospace`)).toBe(widthOf('0123 *# ok ©', 'monospace'));
});
