// Where the small window of a call can stand, and how large it can be.

export interface Area {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface Position {
  readonly x: number;
  readonly y: number;
}

export interface WindowShape {
  readonly minWidth: number;
  readonly maxWidth: number;
  readonly defaultWidth: number;
  /** What stands above and below the picture takes this much until it has been measured. */
  readonly barsHeight: number;
}

/** Beside the lists of a wide window, and on narrow ones. */
export const WINDOW_SHAPES = {
  desktop: { minWidth: 280, maxWidth: 960, defaultWidth: 320, barsHeight: 78 },
  mobile: { minWidth: 128, maxWidth: 460, defaultWidth: 260, barsHeight: 32 },
} as const satisfies Record<string, WindowShape>;

export const windowHeight = (width: number, barsHeight: number): number => barsHeight + (width * 9) / 16;

/** A screen that is smaller than the smallest window doesn't make it smaller still. */
export function clampWindowWidth({ minWidth, maxWidth, barsHeight }: WindowShape, area: Area, width: number): number {
  const largest = Math.min(maxWidth, area.width, ((area.height - barsHeight) * 16) / 9);
  return Math.max(minWidth, Math.min(width, largest));
}

/** The height of a text box of one line, which a new window leaves free. */
const TEXT_BOX_HEIGHT = 72;

/** By default the lower right corner, above the text box. */
export function clampWindowPosition(
  area: Area,
  width: number,
  height: number,
  { x, y }: Position = { x: Infinity, y: area.top + area.height - height - TEXT_BOX_HEIGHT },
): Position {
  return {
    x: Math.max(area.left, Math.min(x, area.left + area.width - width)),
    y: Math.max(area.top, Math.min(y, area.top + area.height - height)),
  };
}
