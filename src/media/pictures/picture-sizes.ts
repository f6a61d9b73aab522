// The real sizes of images that were shown before, so that the right space is reserved the next time.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { rememberShownSize, shownSize } from '#src/core/media/shown-sizes.ts';

/** By URL, such as "800x600". */
const sizes = new BoundedMap<string, string>(1_000);

export const getEmbedSize = (url: string): string | undefined => sizes.get(url) ?? shownSize(url);

/** The first measurement since the start counts. */
export function rememberEmbedSize(url: string, width: number, height: number): void {
  if (!width || !height || sizes.has(url)) return;
  if (sizes.size === 0) registerExitReset('picture sizes', () => sizes.clear());
  const size = `${width}x${height}`;
  sizes.set(url, size);
  rememberShownSize(url, size);
}
