// A sea made of letters. It rises with `progress`, the scroll position from 0 to 1 screen.

const WATER = '  ..,,--~~';
const FOAM = '≈';
const FOAM_HEIGHT = 0.88;
/** In percent of the screen's height: the top of the sea at rest, and the distance over which it fades in. */
const TOP = 72;
const FADE = 18;
/** Rows that are rendered above the first visible one. */
const SPARE_ROWS = 3;

/** The sea has fully risen after half a screen. It moves slower at both ends. */
function topOf(progress: number): number {
  const risen = Math.min(1, Math.max(0, progress / 0.5));
  return TOP * (1 - risen * risen * (3 - 2 * risen));
}

export function seaMask(progress: number): string {
  const top = topOf(progress);
  return `linear-gradient(transparent ${top.toFixed(1)}%, #000 ${(top + FADE).toFixed(1)}%)`;
}

export const firstSeaRow = (progress: number, rows: number): number =>
  Math.max(0, Math.floor((topOf(progress) / 100) * rows) - SPARE_ROWS);

/** From 0 at the top to 1 at the bottom, where the sea is denser, and its waves are longer and higher. */
export const seaDepth = (row: number, rows: number): number => row / Math.max(rows - 1, 1);

export function seaRow(row: number, rows: number, columns: number, seconds: number) {
  const depth = seaDepth(row, rows);
  const amplitude = (0.32 + 0.68 * depth) / 4;
  const step = 0.3 - 0.2 * depth;
  let water = '';
  let foam = '';
  for (let column = 0; column < columns; column++) {
    const at = column * step;
    const swell =
      Math.sin(at + 0.9 * seconds + 0.55 * row) +
      0.6 * Math.sin(2.3 * at - 1.35 * seconds + 0.29 * row) +
      0.4 * Math.sin(0.45 * at + 0.5 * seconds - 0.17 * row);
    const height = 0.5 + swell * amplitude;
    const isFoam = height > FOAM_HEIGHT;
    water += isFoam ? ' ' : WATER[Math.round(height * (WATER.length - 1))];
    foam += isFoam ? FOAM : ' ';
  }
  return { foam, water };
}
