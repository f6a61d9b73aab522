import { GIFEncoder } from 'gifenc';
import { expect, test } from 'vitest';
import { cropGif } from './crop-gif.ts';
import { openGif, playFrames } from './play-frames.ts';

const PALETTE = [
  [255, 0, 0],
  [0, 0, 255],
  [0, 255, 0],
  [0, 0, 0],
];
const LETTERS = new Map([
  [0, '.'],
  [0xff0000ff, 'r'],
  [0xffff0000, 'b'],
  [0xff00ff00, 'g'],
]);
const CLEAR = 3;

interface Written {
  /** One letter for each pixel, one string for each row. */
  readonly rows: readonly string[];
  readonly delay?: number;
  readonly dispose?: number;
}

function writeGif(frames: readonly Written[], repeat = -1): Uint8Array<ArrayBuffer> {
  const encoder = GIFEncoder();
  for (const { rows, ...options } of frames) {
    const indexes = Uint8Array.from(rows.join(''), (letter) => 'rbg.'.indexOf(letter));
    const frameOptions = {
      palette: PALETTE,
      transparent: true,
      transparentIndex: CLEAR,
      repeat,
      dispose: 1,
      ...options,
    };
    encoder.writeFrame(indexes, rows[0]!.length, rows.length, frameOptions);
  }
  encoder.finish();
  return encoder.bytes();
}

/** Returns what players show. */
function play(bytes: Uint8Array<ArrayBuffer> | undefined) {
  const gif = bytes && openGif(bytes);
  if (!gif) return undefined;
  const frames: string[] = [];
  const delays: number[] = [];
  playFrames(gif, (canvas, delay) => {
    const letters = Array.from(canvas, (pixel) => LETTERS.get(pixel) ?? '?').join('');
    frames.push(letters.replace(new RegExp(`.{${gif.width}}(?!$)`, 'g'), '$& '));
    delays.push(delay);
  });
  return { frames, delays, loops: gif.loops };
}

const all = { x: 0, y: 0, width: 99, height: 99 };

test('cropGif keeps the frames, delays, loop count and transparency of an animation', () => {
  const source = writeGif(
    [
      { rows: ['rb', '.g'], delay: 20 },
      { rows: ['.r', '..'], delay: 0, dispose: 3 },
      { rows: ['..', 'b.'], delay: 50, dispose: 2 },
      { rows: ['..', '.r'] },
    ],
    3,
  );
  expect(play(cropGif(source, all))).toEqual({
    // The changes of the second frame are undone, and everything is cleared after the third.
    frames: ['rb .g', 'rr .g', 'rb bg', '.. .r'],
    delays: [20, 100, 50, 100],
    loops: 3,
  });
  expect(play(cropGif(writeGif([{ rows: ['r'] }]), all))?.loops).toBeUndefined();
});

const LETTER_F = ['rrr', 'r..', 'rb.', 'r..'];
test.each([
  ['cut', { x: 1, y: -5, width: 9, height: 2 }, 0, 0, false, 'rr ..'],
  ['rotated by 90°', all, 0, 90, false, 'rrrr .b.r ...r'],
  ['rotated by 180°', all, 0, 180, false, '..r .br ..r rrr'],
  ['rotated by 270°', all, 0, 270, false, 'r... r.b. rrrr'],
  ['mirrored, then rotated', all, 0, 90, true, '...r .b.r rrrr'],
  ['scaled down', { x: 0, y: 0, width: 2, height: 2 }, 1, 0, false, 'r'],
  ['never scaled up', all, 900, 0, false, 'rrr r.. rb. r..'],
] as const)('a cropped frame is %s', (_, area, maxEdge, rotation, mirror, expected) => {
  const source = writeGif([{ rows: LETTER_F }]);
  expect(play(cropGif(source, area, maxEdge, rotation, mirror))?.frames).toEqual([expected]);
});

test('colours that exceed the palette are replaced by the nearest ones', () => {
  const encoder = GIFEncoder();
  for (const blue of [0, 255]) {
    const palette = Array.from({ length: 256 }, (_, at) => [at, at, blue]);
    const indexes = Uint8Array.from({ length: 256 }, (__, at) => at);
    encoder.writeFrame(indexes, 16, 16, { palette });
  }
  encoder.finish();
  const cropped = openGif(cropGif(encoder.bytes(), all)!)!;
  const middles: number[][] = [];
  playFrames(cropped, (canvas) => middles.push([...new Uint8Array(canvas.buffer, 4 * 128, 3)]));
  const isNear = (color: readonly number[] = [], expected: readonly number[]) =>
    expected.every((value, at) => Math.abs(value - color[at]!) <= 12);
  expect([isNear(middles[0], [128, 128, 0]), isNear(middles[1], [128, 128, 255])]).toEqual([true, true]);
});

test('cropGif returns undefined for a frame that is too large for the memory or a damaged file', () => {
  const source = writeGif([{ rows: ['r'] }]);
  const view = new DataView(source.buffer);
  const frameAt = source.lastIndexOf(0x2c);
  view.setUint16(frameAt + 5, 65_535, true);
  view.setUint16(frameAt + 7, 65_535, true);
  expect(cropGif(source, all)).toBeUndefined();
  expect(cropGif(new TextEncoder().encode('GIF89a'), all)).toBeUndefined();
});
