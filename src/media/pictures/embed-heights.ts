// How high embedded posts were when last seen, so that the next time their place is right from the start.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** In pixels, by a key of the embed's own. */
const heights = new BoundedMap<string, number>(1_000);

export const getEmbedHeight = (key: string): number | undefined => heights.get(key);

/** The last measurement holds. */
export function rememberEmbedHeight(key: string, height: number): void {
  if (!(height > 0)) return;
  if (heights.size === 0) registerExitReset('embed heights', () => heights.clear());
  heights.renew(key, height);
}
