import type { Gif } from '#src/personal/gifs/gif.ts';

const COLUMN_WIDTH_PX = 170;
const GAP_PX = 8;
const MIN_ASPECT = 0.6;
const MAX_ASPECT = 1.2;

/** Crops extreme aspect ratios, so that no GIF fills the panel or becomes a thin strip. */
export function gifTileHeight({ height, width }: Pick<Gif, 'width' | 'height'>): number {
  const aspect = width && height ? width / height : 1;
  return Math.round(COLUMN_WIDTH_PX / Math.min(Math.max(aspect, MIN_ASPECT), MAX_ASPECT));
}

/** Adds each GIF to the shortest column. */
export function planMasonry(gifs: readonly Gif[], columns: number): readonly (readonly Gif[])[] {
  const plan = Array.from({ length: columns }, () => ({ gifs: [] as Gif[], height: 0 }));
  for (const gif of gifs) {
    const shortest = plan.reduce((best, column) => (column.height < best.height ? column : best));
    shortest.gifs.push(gif);
    shortest.height += gifTileHeight(gif) + GAP_PX;
  }
  return plan.map((column) => column.gifs);
}
