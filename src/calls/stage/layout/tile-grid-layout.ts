export interface TileGridLayout {
  readonly cols: number;
  readonly tileW: number;
  readonly tileH: number;
}

const HEIGHT_OF_WIDTH = 9 / 16;

/** Uses the number of columns that makes the tiles largest, or the smaller number if two are equal. */
export function tileGridLayout(count: number, width: number, height: number, gap: number): TileGridLayout {
  let best: TileGridLayout = { cols: 1, tileW: 0, tileH: 0 };
  for (let cols = 1; cols <= count; cols++) {
    const rows = Math.ceil(count / cols);
    const cellW = (width - gap * (cols - 1)) / cols;
    const cellH = (height - gap * (rows - 1)) / rows;
    if (cellW <= 0 || cellH <= 0) continue;
    const tileW = Math.min(cellW, cellH / HEIGHT_OF_WIDTH);
    if (tileW > best.tileW) best = { cols, tileW, tileH: tileW * HEIGHT_OF_WIDTH };
  }
  return best;
}
