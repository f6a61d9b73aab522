import type { Sprite } from './sprites.ts';

interface PixelRun {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly pixel: string;
}

/** Adjacent pixels of the same kind become one rectangle. */
export const pixelRuns = (rows: readonly string[]): PixelRun[] =>
  rows.flatMap((row, y) =>
    Array.from(row.matchAll(/([^.])\1*/g), ({ 0: run, 1: pixel = '', index }) => ({
      x: index,
      y,
      width: run.length,
      pixel,
    })),
  );

interface PixelArtProps {
  readonly sprite: Sprite;
  readonly className?: string;
}

export const PixelArt = ({ sprite: { height, palette, rows, width }, className }: PixelArtProps) => (
  <svg aria-hidden viewBox={`0 0 ${width} ${height}`} shapeRendering="crispEdges" className={className}>
    {pixelRuns(rows).map(({ pixel, ...run }) => (
      <rect key={`${run.x} ${run.y}`} {...run} height={1} fill={palette[pixel] ?? 'none'} />
    ))}
  </svg>
);
