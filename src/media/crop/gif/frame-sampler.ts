import { isOnItsSide, rotatedSize, type CropRect, type Rotation, type Size } from '../crop-geometry.ts';
import type { Pixels } from './play-frames.ts';

export interface FrameSampler extends Size {
  /** The cropped and scaled part of a frame. Returns the same array each time. */
  readonly sample: (canvas: Pixels) => Pixels;
}

/** Mirrors, rotates, crops and scales the frames of an animation. */
export function frameSampler(
  frame: Size,
  area: CropRect,
  maxEdge: number,
  rotation: Rotation,
  mirror: boolean,
): FrameSampler {
  const bounds = rotatedSize(frame, rotation);
  const x = clamp(Math.round(area.x), 0, bounds.width - 1);
  const y = clamp(Math.round(area.y), 0, bounds.height - 1);
  const cut = {
    width: clamp(Math.round(area.width), 1, bounds.width - x),
    height: clamp(Math.round(area.height), 1, bounds.height - y),
  };
  const scale = maxEdge > 0 ? Math.min(1, maxEdge / Math.max(cut.width, cut.height)) : 1;
  const width = Math.max(1, Math.round(cut.width * scale));
  const height = Math.max(1, Math.round(cut.height * scale));

  /** The position in the frame of each cropped pixel. */
  const places = new Uint32Array(cut.width * cut.height);
  for (let row = 0; row < cut.height; row++) {
    for (let column = 0; column < cut.width; column++) {
      places[row * cut.width + column] = placeInFrame(frame, x + column, y + row, rotation, mirror);
    }
  }
  const pixels = new Uint32Array(width * height);
  const sample = (canvas: Pixels): Pixels => {
    if (scale === 1) places.forEach((place, at) => (pixels[at] = canvas[place]!));
    else shrink(canvas, places, cut, pixels, { width, height });
    return pixels;
  };
  return { width, height, sample };
}

/** Converts a position in the rotated image to one in the frame. */
function placeInFrame({ height, width }: Size, x: number, y: number, rotation: Rotation, mirror: boolean): number {
  const [across, down] = isOnItsSide(rotation) ? [y, x] : [x, y];
  const row = rotation === 90 || rotation === 180 ? height - 1 - down : down;
  const column = rotation === 180 || rotation === 270 ? width - 1 - across : across;
  return row * width + (mirror ? width - 1 - column : column);
}

/** Each pixel gets the average colour of those that it covers, and is transparent if most of them are. */
function shrink(canvas: Pixels, places: Uint32Array, cut: Size, pixels: Pixels, { height, width }: Size): void {
  for (let y = 0; y < height; y++) {
    const [top, bottom] = covered(y, cut.height, height);
    for (let x = 0; x < width; x++) {
      const [left, right] = covered(x, cut.width, width);
      let red = 0;
      let green = 0;
      let blue = 0;
      let opaque = 0;
      for (let row = top; row < bottom; row++) {
        for (let column = left; column < right; column++) {
          const pixel = canvas[places[row * cut.width + column]!]!;
          if (pixel === 0) continue;
          red += pixel & 255;
          green += (pixel >> 8) & 255;
          blue += (pixel >> 16) & 255;
          opaque++;
        }
      }
      const isClear = opaque === 0 || opaque * 2 < (bottom - top) * (right - left);
      const mean = (sum: number) => Math.round(sum / opaque);
      pixels[y * width + x] = isClear ? 0 : (255 << 24) | (mean(blue) << 16) | (mean(green) << 8) | mean(red);
    }
  }
}

function covered(at: number, from: number, to: number): [start: number, end: number] {
  const start = Math.floor((at * from) / to);
  return [start, Math.max(start + 1, Math.floor(((at + 1) * from) / to))];
}

const clamp = (value: number, least: number, most: number): number => Math.min(Math.max(value, least), most);
