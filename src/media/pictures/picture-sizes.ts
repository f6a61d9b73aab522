// The true sizes of pictures seen before, so that the next time their place is right from the start.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** By address, as width, "x" and height. */
const sizes = new BoundedMap<string, string>(1_000);

export const getEmbedSize = (url: string): string | undefined => sizes.get(url);

/** The first measurement stays. */
export function rememberEmbedSize(url: string, width: number, height: number): void {
  if (!width || !height || sizes.has(url)) return;
  if (sizes.size === 0) registerExitReset('picture sizes', () => sizes.clear());
  sizes.set(url, `${width}x${height}`);
}
