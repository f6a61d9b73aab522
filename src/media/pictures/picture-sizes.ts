// The true sizes of pictures seen before, so that the next time their place is right from the start.
import { registerExitReset } from '#src/core/exit-resets.ts';

const MAX_SIZES = 1_000;

/** By address, as width, "x" and height; the oldest first. */
const sizes = new Map<string, string>();

export const getEmbedSize = (url: string): string | undefined => sizes.get(url);

/** The first measurement stays. */
export function rememberEmbedSize(url: string, width: number, height: number): void {
  if (!width || !height || sizes.has(url)) return;
  if (sizes.size === 0) registerExitReset('picture sizes', () => sizes.clear());
  const [oldest] = sizes.keys();
  if (sizes.size >= MAX_SIZES && oldest !== undefined) sizes.delete(oldest);
  sizes.set(url, `${width}x${height}`);
}
