import { decompressFrame, parseGIF, type ParsedGif } from 'gifuct-js';
import type { Size } from '../crop-geometry.ts';

type Frame = Extract<ParsedGif['frames'][number], { image: unknown }>;

export interface OpenGif extends Size {
  readonly frames: readonly Frame[];
  readonly colors: ParsedGif['gct'];
  /** Number of loops; 0 means forever. Undefined if the file doesn't say. */
  readonly loops: number | undefined;
}

/** Of all frames together. Each frame takes memory while it is composed. */
const MAX_PIXELS = 50_000_000;
const DEFAULT_DELAY_MS = 100;
const CLEAR_AFTERWARDS = 2;
const RESTORE_AFTERWARDS = 3;

/** Undefined if there is no image in it, or if it is too large. */
export function openGif(bytes: Uint8Array<ArrayBuffer>): OpenGif | undefined {
  const { frames: blocks, gct, lsd } = parseGIF(bytes.buffer);
  const { height, width } = lsd;
  const frames = blocks.filter((block): block is Frame => 'image' in block);
  const screen = width * height;
  // A frame can claim to be larger than the whole image.
  const pixels = frames.reduce((sum, { image: { descriptor } }) => {
    return sum + Math.max(screen, descriptor.width * descriptor.height);
  }, 0);
  if (!(screen > 0) || frames.length === 0 || pixels > MAX_PIXELS) return undefined;
  return { width, height, frames, colors: gct, loops: loopsOf(blocks) };
}

function loopsOf(blocks: ParsedGif['frames']): number | undefined {
  for (const block of blocks) {
    if (!('application' in block) || !/^(?:NETSCAPE|ANIMEXTS)/.test(block.application.id)) continue;
    const [kind, low, high] = block.application.blocks;
    if (kind === 1 && low !== undefined && high !== undefined) return low | (high << 8);
  }
  return undefined;
}

/** The bytes of each pixel are red, green, blue and opacity. 0 is transparent; all other pixels are opaque. */
export type Pixels = Uint32Array<ArrayBuffer>;

/** Composes each frame as players do. Passes the same canvas each time. */
export function playFrames(gif: OpenGif, onFrame: (canvas: Pixels, delayMs: number) => void): void {
  const canvas = new Uint32Array(gif.width * gif.height);
  for (const frame of gif.frames) {
    const { delay, dims, disposalType, pixels, ...patch } = decompressFrame(frame, gif.colors, false);
    const colors = (patch.colorTable ?? []).map(([red, green, blue]) => {
      return ((255 << 24) | (blue << 16) | (green << 8) | red) >>> 0;
    });
    const before = disposalType === RESTORE_AFTERWARDS ? canvas.slice() : undefined;
    eachPixel(gif, dims, (at, from) => {
      const index = pixels[from] ?? -1;
      const color = index === patch.transparentIndex ? undefined : colors[index];
      if (color !== undefined) canvas[at] = color;
    });
    onFrame(canvas, delay || DEFAULT_DELAY_MS);
    if (before) canvas.set(before);
    else if (disposalType === CLEAR_AFTERWARDS) eachPixel(gif, dims, (at) => (canvas[at] = 0));
  }
}

/**
 * Visits the pixels of a frame that are inside the image. `at` is the position on the canvas, `from` the one in the
 * frame.
 */
function eachPixel(
  { height, width }: Size,
  frame: Size & { readonly left: number; readonly top: number },
  visit: (at: number, from: number) => void,
): void {
  const right = Math.min(frame.width, width - frame.left);
  const bottom = Math.min(frame.height, height - frame.top);
  for (let row = 0; row < bottom; row++) {
    for (let column = 0; column < right; column++) {
      visit((frame.top + row) * width + frame.left + column, row * frame.width + column);
    }
  }
}
