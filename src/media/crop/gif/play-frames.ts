import { decompressFrame, parseGIF, type ParsedGif } from 'gifuct-js';
import type { Size } from '../crop-geometry.ts';

type Frame = Extract<ParsedGif['frames'][number], { image: unknown }>;

export interface OpenGif extends Size {
  readonly frames: readonly Frame[];
  readonly colors: ParsedGif['gct'];
  /** How often it begins anew, 0 for ever; absent when the file doesn't say. */
  readonly loops: number | undefined;
}

/** All frames together. Each holds its place in memory while it is drawn. */
const MAX_PIXELS = 50_000_000;
const DEFAULT_DELAY_MS = 100;
const CLEAR_AFTERWARDS = 2;
const RESTORE_AFTERWARDS = 3;

/** Nothing when it holds no picture, or more than fits. */
export function openGif(bytes: Uint8Array<ArrayBuffer>): OpenGif | undefined {
  const { frames: blocks, gct, lsd } = parseGIF(bytes.buffer);
  const { height, width } = lsd;
  const frames = blocks.filter((block): block is Frame => 'image' in block);
  const screen = width * height;
  // A frame can claim to be larger than the whole picture.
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

/** A pixel as its four bytes lie in memory: red, green, blue, opacity. 0 is clear, and no other one is see-through. */
export type Pixels = Uint32Array<ArrayBuffer>;

/** Shows each frame as players do. The canvas is the same one each time. */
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

/** Of a frame, as far as it lies in the picture: where it is on the canvas, and which one it is in the frame. */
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
