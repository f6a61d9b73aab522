// The last known heights of embedded posts, so that the right space is reserved the next time.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** In pixels, by the embed's own key. */
const heights = new BoundedMap<string, number>(1_000);

export const getEmbedHeight = (key: string): number | undefined => heights.get(key);

/** The last measurement counts. */
export function rememberEmbedHeight(key: string, height: number): void {
  if (!(height > 0)) return;
  if (heights.size === 0) registerExitReset('embed heights', () => heights.clear());
  heights.renew(key, height);
}
