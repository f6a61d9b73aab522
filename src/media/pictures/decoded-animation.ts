// An animated image as small frames in memory. All canvases that show it are synchronised.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { smallerSize } from './smaller-size.ts';

const MAX_FRAMES = 400;
const MAX_BYTES = 16 * 2 ** 20;
/** Browsers show frames with such a short duration for 100 ms. */
const SHORTEST_FRAME_MS = 10;
const USUAL_FRAME_MS = 100;

export interface AnimationFrames {
  readonly width: number;
  readonly height: number;
  readonly frames: readonly ImageBitmap[];
  /** In milliseconds, one for each frame. */
  readonly durations: readonly number[];
  /** How often it repeats after the first time. Infinity means forever. */
  readonly repetitions: number;
}

export class DecodedAnimation {
  readonly width: number;
  readonly height: number;
  readonly #source: AnimationFrames;
  readonly #watchers = new Listeners<[frame: ImageBitmap]>();
  #at = 0;
  #plays = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(source: AnimationFrames) {
    this.#source = source;
    this.width = source.width;
    this.height = source.height;
  }

  get bytes(): number {
    return this.width * this.height * 4 * this.#source.frames.length;
  }

  /** Draws the current frame at once. While nobody is watching, the animation is paused. */
  watch(draw: (frame: ImageBitmap) => void): Release {
    const release = this.#watchers.subscribe(draw);
    const frame = this.#source.frames[this.#at];
    if (frame) draw(frame);
    if (this.#timer === undefined) this.#plan();
    return () => {
      release();
      if (this.#watchers.size === 0) this.#rest();
    };
  }

  close(): void {
    this.#rest();
    for (const frame of this.#source.frames) frame.close();
  }

  #plan(): void {
    const { durations, frames, repetitions } = this.#source;
    if (this.#plays > repetitions) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      const next = (this.#at + 1) % frames.length;
      if (next === 0 && ++this.#plays > repetitions) return; // It ends on its last frame.
      this.#at = next;
      this.#watchers.notify(frames[next]!);
      this.#plan();
    }, durations[this.#at]);
  }

  #rest(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}

/**
 * Undefined if the browser doesn't support this, if the image is small already, or if its frames would need too much
 * memory.
 */
export async function decodeAnimation(
  blob: Blob,
  type: string,
  shortSide: number,
): Promise<DecodedAnimation | undefined> {
  if (typeof ImageDecoder === 'undefined' || !(await ImageDecoder.isTypeSupported(type))) return undefined;
  const decoder = new ImageDecoder({ data: await blob.arrayBuffer(), type });
  const frames: ImageBitmap[] = [];
  const durations: number[] = [];
  try {
    await Promise.all([decoder.tracks.ready, decoder.completed]);
    const { frameCount = 0, repetitionCount = 0 } = decoder.tracks.selectedTrack ?? {};
    if (frameCount < 2 || frameCount > MAX_FRAMES) return undefined;
    let size: { readonly width: number; readonly height: number } | undefined;
    for (let frameIndex = 0; frameIndex < frameCount; frameIndex++) {
      const { image } = await decoder.decode({ frameIndex });
      try {
        size ??= smallerSize(image.displayWidth, image.displayHeight, shortSide);
        if (!size || size.width * size.height * 4 * frameCount > MAX_BYTES) return undefined;
        const { width: resizeWidth, height: resizeHeight } = size;
        frames.push(await createImageBitmap(image, { resizeWidth, resizeHeight, resizeQuality: 'high' }));
        const ms = (image.duration ?? 0) / 1_000;
        durations.push(ms > SHORTEST_FRAME_MS ? ms : USUAL_FRAME_MS);
      } finally {
        image.close();
      }
    }
    if (!size) return undefined;
    const repetitions = Number.isFinite(repetitionCount) ? repetitionCount : Infinity;
    return new DecodedAnimation({ ...size, frames: frames.splice(0), durations, repetitions });
  } finally {
    for (const frame of frames) frame.close();
    decoder.close();
  }
}
