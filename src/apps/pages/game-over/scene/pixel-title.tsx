import { GLYPHS } from './glyphs.ts';
import { pixelRuns } from './pixels.tsx';

const WORD = Array.from('GAMEOVER', (letter) => GLYPHS[letter]!);
const ROWS = WORD[0]!.map((_, y) => WORD.map((glyph) => glyph[y]).join(''));
const RUNS = pixelRuns(ROWS);
/** The last row of the upper band. */
const UPPER_END = 7;

export const PixelTitle = () => (
  <svg
    aria-hidden
    viewBox={`0 0 ${ROWS[0]!.length} ${ROWS.length}`}
    shapeRendering="crispEdges"
    className="w-[min(24rem,80vw)]"
  >
    {RUNS.map(({ width, x, y }) => (
      <rect
        key={`${x} ${y}`}
        {...{ width, x, y }}
        height={1}
        className={y <= UPPER_END ? 'fill-[hsl(var(--primary))]' : 'wreck-title-lower'}
      />
    ))}
  </svg>
);
