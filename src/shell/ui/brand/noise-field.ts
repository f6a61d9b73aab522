// Generates visual noise. The same seed always produces the same pattern.
import { fnv1a32 } from '#src/core/fnv1a.ts';

const BASE = [110, 225, 235] as const;
const ACCENT = [240, 95, 170] as const;
const ALPHA_DECAY = 0.72;
/** The proportion of pixels that light up per step. */
const HIT_SHARE = 0.16 * 0.28;
const WARM_UP_STEPS = 4;

/** Never 0, because the generator would then only return 0. */
export const seedHash = (text: string): number => fnv1a32(text) || 1;

/** Xorshift32: returns numbers in the range [0, 1). */
export function createRandom(seed: number): () => number {
  let state = seed | 0 || 1;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 2 ** 32;
  };
}

/** Returns a function that produces the next frame, always in the same RGBA buffer. */
export function createNoiseField(width: number, height: number, seed: string): () => Uint8ClampedArray<ArrayBuffer> {
  const random = createRandom(seedHash(seed));
  const pixels = new Uint8ClampedArray(width * height * 4);
  for (let at = 0; at < pixels.length; at += 4) pixels.set(BASE, at);
  const advance = () => {
    for (let at = 0; at < pixels.length; at += 4) advancePixel(pixels, at, random());
    return pixels;
  };
  for (let step = 0; step < WARM_UP_STEPS; step++) advance();
  return advance;
}

function advancePixel(pixels: Uint8ClampedArray, at: number, chance: number): void {
  let alpha = (pixels[at + 3] ?? 0) * ALPHA_DECAY - 1;
  if (chance < HIT_SHARE) {
    const intensity = (35 + (chance / HIT_SHARE) * 130) * 0.65;
    if (intensity > alpha) {
      alpha = intensity;
      pixels.set((chance * 31) % 1 < 0.15 ? ACCENT : BASE, at);
    }
  }
  pixels[at + 3] = alpha;
}
