// Crops animated GIFs. A canvas would only keep the first frame. So each frame is composed here, as in a player, and
// encoded again with one palette for all.
import { applyPalette, GIFEncoder, quantize, type Color } from 'gifenc';
import type { CropRect, Rotation } from '../crop-geometry.ts';
import { frameSampler, type FrameSampler } from './frame-sampler.ts';
import { openGif, playFrames, type OpenGif } from './play-frames.ts';

/** About how many pixels determine the colours of a long animation. */
const SAMPLE_PIXELS = 500_000;
const MAX_COLORS = 256;

/** `area` refers to the rotated image. Undefined if this isn't a GIF, or if it is too large for a phone's memory. */
export function cropGif(
  bytes: Uint8Array<ArrayBuffer>,
  area: CropRect,
  maxEdge = 0,
  rotation: Rotation = 0,
  mirror = false,
): Uint8Array<ArrayBuffer> | undefined {
  const gif = openGif(bytes);
  if (!gif) return undefined;
  const sampler = frameSampler(gif, area, maxEdge, rotation, mirror);
  const { palette, isExact, hasClear } = choosePalette(gif, sampler);
  const indexByColor = isExact ? new Map(palette.map((color, index) => [pack(color), index])) : undefined;
  const clear = palette.length;
  const written = hasClear ? [...palette, [0, 0, 0]] : palette;
  const encoder = GIFEncoder();
  let isFirst = true;
  playFrames(gif, (canvas, delay) => {
    const pixels = sampler.sample(canvas);
    const indexes = indexByColor
      ? Uint8Array.from(pixels, (pixel) => indexByColor.get(pixel) ?? clear)
      : applyPalette(new Uint8Array(pixels.buffer), palette, 'rgb565');
    if (hasClear && !indexByColor) pixels.forEach((pixel, at) => pixel === 0 && (indexes[at] = clear));
    encoder.writeFrame(indexes, sampler.width, sampler.height, {
      delay,
      repeat: gif.loops ?? -1,
      transparent: hasClear,
      transparentIndex: clear,
      // Later frames use the palette of the first one.
      ...(isFirst && { palette: written }),
    });
    isFirst = false;
  });
  encoder.finish();
  return encoder.bytes();
}

interface Palette {
  readonly palette: readonly Color[];
  /** Whether it contains every colour of the animation. */
  readonly isExact: boolean;
  readonly hasClear: boolean;
}

/** Drawings have few colours and keep all of them. */
function choosePalette(gif: OpenGif, sampler: FrameSampler): Palette {
  const stride = Math.max(1, Math.ceil((gif.frames.length * sampler.width * sampler.height) / SAMPLE_PIXELS));
  const colors = new Set<number>();
  const chosen: number[] = [];
  let hasClear = false;
  let seen = 0;
  playFrames(gif, (canvas) => {
    for (const pixel of sampler.sample(canvas)) {
      if (pixel === 0) hasClear = true;
      else {
        if (colors.size <= MAX_COLORS) colors.add(pixel);
        if (seen % stride === 0) chosen.push(pixel);
      }
      seen++;
    }
  });
  const budget = hasClear ? MAX_COLORS - 1 : MAX_COLORS;
  const isExact = colors.size <= budget;
  const palette = isExact
    ? Array.from(colors, unpack)
    : quantize(new Uint8Array(Uint32Array.from(chosen).buffer), budget, { format: 'rgb565' });
  return { palette: palette.length > 0 ? palette : [[0, 0, 0]], isExact, hasClear };
}

const pack = ([red, green, blue]: Color): number => ((255 << 24) | (blue << 16) | (green << 8) | red) >>> 0;
const unpack = (pixel: number): Color => [pixel & 255, (pixel >> 8) & 255, (pixel >> 16) & 255];
