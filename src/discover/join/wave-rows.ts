// Slow waves made of text characters, as the background of an invite.

const RAMP = '  ..::--~~';
const CREST = '*';
const CREST_LEVEL = 0.9;

export interface WaveGrid {
  readonly columns: number;
  readonly rows: number;
  /** Width of a character divided by its height. */
  readonly aspect: number;
}

/** A row in two colours. Where one of them has a character, the other has a space. */
export interface WaveRow {
  readonly water: string;
  readonly crests: string;
}

/** Position of a row, from 0 at the top to 1 at the bottom. */
export const rowDepth = (row: number, rows: number): number => row / Math.max(rows - 1, 1);

export function waveRow({ aspect, columns, rows }: WaveGrid, row: number, seconds: number): WaveRow {
  const swell = 0.35 + 0.65 * rowDepth(row, rows);
  let water = '';
  let crests = '';
  for (let column = 0; column < columns; column++) {
    const distance = Math.hypot((column - columns / 2) * aspect, row);
    const waves =
      Math.sin(0.42 * distance - 1.5 * seconds) +
      0.55 * Math.sin(0.16 * distance + 0.6 * seconds) +
      0.4 * Math.sin(0.09 * column + 0.35 * seconds + 0.12 * row);
    const level = 0.5 + (waves / 2) * swell * 0.5;
    const isCrest = level > CREST_LEVEL;
    crests += isCrest ? CREST : ' ';
    water += isCrest ? ' ' : (RAMP[Math.round(level * (RAMP.length - 1))] ?? ' ');
  }
  return { water, crests };
}
