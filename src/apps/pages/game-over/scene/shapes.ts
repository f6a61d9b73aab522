// The shapes that fly around when the logo is struck, in the units of its view box. They are scattered with fixed
// seeds, so that the wreck always looks the same.

interface Point {
  readonly x: number;
  readonly y: number;
}

export const STRIKE: Point = { x: 64, y: 40 };
export const SKY_TOP = -480;
export const WATERLINE = 112;

/** A pseudorandom number between 0 and 1. */
function scatter(seed: number): number {
  const wave = Math.sin(127.1 * seed + 311.7) * 43758.5453;
  return wave - Math.floor(wave);
}

const count = <Item>(length: number, make: (at: number) => Item): readonly Item[] =>
  Array.from({ length }, (_, at) => make(at));
const toPath = (points: readonly Point[]): string =>
  `M${points.map(({ x, y }) => `${x.toFixed(2)} ${y.toFixed(2)}`).join('L')}`;

/** Triangles from high above down to the water. */
export const RAYS = [-34, -20, -9, 9, 20, 34].map((offset) => {
  const middle = 64 + 2.4 * offset;
  const half = 5 + Math.abs(offset) / 8;
  return `${toPath([
    { x: 64, y: SKY_TOP },
    { x: middle + half, y: WATERLINE },
    { x: middle - half, y: WATERLINE },
  ])}Z`;
});

const BOLT_STEPS = 16;
const BOLT_POINTS = count(BOLT_STEPS + 1, (at): Point => {
  const isEnd = at === 0 || at === BOLT_STEPS;
  const aside = isEnd ? 0 : (scatter(at + 1800) - 0.5) * 44 * (1 - (0.6 * at) / BOLT_STEPS);
  return { x: STRIKE.x + aside, y: SKY_TOP + ((STRIKE.y - SKY_TOP) * at) / BOLT_STEPS };
});
export const BOLT = toPath(BOLT_POINTS);
export const BOLT_BRANCH = `${toPath(BOLT_POINTS.slice(12, 13))}l-12 14l4 9l-8 12`;

export const SPARKS = count(18, (at) => {
  const angle = (2 * Math.PI * at) / 18 + (scatter(at + 1000) - 0.5) * 0.3;
  const length = 40 + 35 * scatter(at + 1100);
  const end = { x: STRIKE.x + length * Math.cos(angle), y: STRIKE.y + length * Math.sin(angle) };
  return { path: toPath([STRIKE, end]), isCream: at % 3 === 0, secs: 0.55 + 0.35 * scatter(at + 1200) };
});

export const EMBERS = count(10, (at) => ({
  x: 30 + 68 * scatter(at + 1300),
  y: 100 + 8 * scatter(at + 1400),
  rise: 30 + 30 * scatter(at + 1500),
  secs: 2.2 + scatter(at + 1600),
  fromSecs: 1.5 + 2.5 * scatter(at + 1700),
  isGold: at % 2 === 1,
}));

export interface Shard {
  readonly path: string;
  readonly centre: Point;
  /** Where the explosion throws it, relative to its original position, and its rotation there in degrees. */
  readonly peak: Point;
  readonly peakTurn: number;
  readonly end: Point;
  readonly endTurn: number;
  /** Whether it flies out of view. All others fall into the water and stay there. */
  readonly isGone: boolean;
  readonly delaySecs: number;
}

const COLUMNS = [22, 43, 64, 85, 106];
const ROWS = [2, 20.6, 39.2, 57.8, 76.4, 95];

/** The pieces that together cover the whole sail. */
export const SHARDS: readonly Shard[] = splitSail().map(planShard);

function gridPoint(row: number, column: number): Point {
  const [x, y] = [COLUMNS[column]!, ROWS[row]!];
  const isBorder = row === 0 || column === 0 || row === ROWS.length - 1 || column === COLUMNS.length - 1;
  if (isBorder) return { x, y };
  const seed = 7 * row + column;
  return { x: x + (scatter(seed) - 0.5) * 14, y: y + (scatter(seed + 50) - 0.5) * 12 };
}

function splitSail(): (readonly Point[])[] {
  return ROWS.slice(1).flatMap((_, row) =>
    COLUMNS.slice(1).flatMap((__, column) => {
      const topLeft = gridPoint(row, column);
      const topRight = gridPoint(row, column + 1);
      const bottomLeft = gridPoint(row + 1, column);
      const bottomRight = gridPoint(row + 1, column + 1);
      return (row + column) % 2 === 1
        ? [
            [topLeft, topRight, bottomRight],
            [topLeft, bottomRight, bottomLeft],
          ]
        : [
            [topLeft, topRight, bottomLeft],
            [topRight, bottomRight, bottomLeft],
          ];
    }),
  );
}

function planShard(corners: readonly Point[], at: number): Shard {
  const middle = (axis: keyof Point) => corners.reduce((sum, corner) => sum + corner[axis], 0) / corners.length;
  const centre = { x: middle('x'), y: middle('y') };
  const distance = Math.hypot(centre.x - STRIKE.x, centre.y - STRIKE.y) || 1;
  const away = { x: (centre.x - STRIKE.x) / distance, y: (centre.y - STRIKE.y) / distance };
  const reach = 18 + 26 * scatter(at + 100);
  const peakTurn = (scatter(at + 300) - 0.5) * 260;
  const isGone = scatter(at + 900) < 0.2;
  const fallenX = 64 + (centre.x - 64) * 2.2 + (scatter(at + 400) - 0.5) * 50;
  return {
    path: `${toPath(corners)}Z`,
    centre,
    peak: { x: away.x * reach, y: away.y * reach - 10 * scatter(at + 200) },
    peakTurn,
    end: isGone
      ? { x: away.x * 150, y: away.y * 150 + 40 }
      : { x: Math.min(158, Math.max(-30, fallenX)) - centre.x, y: 96 + 20 * scatter(at + 500) - centre.y },
    endTurn: isGone ? 3 * peakTurn : 1.6 * peakTurn + (scatter(at + 700) - 0.5) * 90,
    isGone,
    delaySecs: 0.06 * scatter(at + 800),
  };
}
