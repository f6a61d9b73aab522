// Computes the small clock that shows how long a disappearing message still exists. Timestamps are in Unix seconds,
// `nowMs` and delays in milliseconds.

const PARTS = 12;
const DEGREES = 30;
const CENTRE = 6;
const RING = 5.5;
const HAND = 3.5;

/** How many twelfths of its lifetime the message has left. */
export function partsLeft(createdAt: number, expiresAt: number, nowMs: number): number {
  const life = expiresAt - createdAt;
  if (!(life > 0)) return 0;
  return Math.min(PARTS, Math.max(0, Math.ceil(((expiresAt - nowMs / 1000) / life) * PARTS)));
}

/** The delay until the clock loses its next twelfth; `undefined` once the time is up. */
export function clockDelayMs(createdAt: number, expiresAt: number, nowMs: number): number | undefined {
  const parts = partsLeft(createdAt, expiresAt, nowMs);
  if (parts === 0) return undefined;
  const dueMs = (expiresAt - ((parts - 1) / PARTS) * (expiresAt - createdAt)) * 1000;
  return Math.max(0, dueMs - nowMs) + 50;
}

/** The delay until the text beside the clock changes. The text is shown during the last hour. */
export function textDelayMs(expiresAt: number, nowMs: number): number | undefined {
  const left = expiresAt - nowMs / 1000;
  if (left <= 0) return undefined;
  if (left <= 60) return 1_000;
  return left <= 3_600 ? 30_000 : (left - 3_600) * 1000;
}

export interface ClockShape {
  readonly ring: string | undefined;
  /** One dot for each elapsed twelfth. */
  readonly dots: readonly Point[];
  readonly hand: Point;
}

interface Point {
  readonly x: number;
  readonly y: number;
}

/** Shapes for a 12×12 view box, indexed by the number of twelfths left. */
export const CLOCK_SHAPES: readonly ClockShape[] = Array.from({ length: PARTS + 1 }, (_, parts) => ({
  ring: ringOf(parts),
  dots: Array.from({ length: PARTS - parts }, (_dot, gone) => pointAt(gone * DEGREES, RING)),
  hand: pointAt(360 - parts * DEGREES, HAND),
}));

function ringOf(parts: number): string | undefined {
  if (parts === 0) return undefined;
  const span = parts * DEGREES;
  const arcTo = (degrees: number, isLarge: boolean) => {
    const { x, y } = pointAt(degrees, RING);
    return `A${RING} ${RING} 0 ${isLarge ? 1 : 0} 0 ${x} ${y}`;
  };
  const start = pointAt(parts === PARTS ? 0 : 360 - span, RING);
  const arcs = parts === PARTS ? arcTo(180, false) + arcTo(0, false) : arcTo(0, span > 180);
  return `M${start.x} ${start.y}${arcs}`;
}

/** `degrees` count anticlockwise from the top. */
function pointAt(degrees: number, radius: number): Point {
  const angle = (degrees * Math.PI) / 180;
  return { x: rounded(CENTRE - radius * Math.sin(angle)), y: rounded(CENTRE - radius * Math.cos(angle)) };
}

function rounded(value: number): number {
  return Number(value.toFixed(3));
}
