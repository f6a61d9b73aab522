// How high embedded posts were when last seen, so that the next time their place is right from the start.
import { registerExitReset } from '#src/core/exit-resets.ts';

const MAX_HEIGHTS = 1_000;

/** In pixels, by a key of the embed's own; the oldest measurement first. */
const heights = new Map<string, number>();

export const getEmbedHeight = (key: string): number | undefined => heights.get(key);

/** The last measurement holds. */
export function rememberEmbedHeight(key: string, height: number): void {
  if (!(height > 0)) return;
  if (heights.size === 0) registerExitReset('embed heights', () => heights.clear());
  heights.delete(key);
  const [oldest] = heights.keys();
  if (heights.size >= MAX_HEIGHTS && oldest !== undefined) heights.delete(oldest);
  heights.set(key, height);
}
