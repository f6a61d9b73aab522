// Computes where the small window of a call can stand, and how large it can be.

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
  /** The assumed height of the bars above and below the video, until it has been measured. */
  readonly barsHeight: number;
}

/** `desktop` is for wide windows, `mobile` for narrow ones. */
export const WINDOW_SHAPES = {
  desktop: { minWidth: 280, maxWidth: 960, defaultWidth: 320, barsHeight: 78 },
  mobile: { minWidth: 128, maxWidth: 460, defaultWidth: 260, barsHeight: 32 },
} as const satisfies Record<string, WindowShape>;

export const windowHeight = (width: number, barsHeight: number): number => barsHeight + (width * 9) / 16;

/** Never less than `minWidth`, even if the screen is smaller. */
export function clampWindowWidth({ minWidth, maxWidth, barsHeight }: WindowShape, area: Area, width: number): number {
  const largest = Math.min(maxWidth, area.width, ((area.height - barsHeight) * 16) / 9);
  return Math.max(minWidth, Math.min(width, largest));
}

/** The height of a message box with one line, which a new window must not cover. */
const TEXT_BOX_HEIGHT = 72;

/** The default is the lower right corner, above the message box. */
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

/** Measured heights differ by less than this from one visit to the next. */
const ROUNDING_PX = 8;

/** Keeps a window where the user has put it. If the keyboard pushes it up, it doesn't cover the message box either. */
export function placeWindow(area: Area, width: number, height: number, position: Position | undefined): Position {
  const kept = clampWindowPosition(area, width, height, position);
  const isPushed = position && position.y - kept.y > ROUNDING_PX;
  return isPushed ? { x: kept.x, y: clampWindowPosition(area, width, height).y } : kept;
}
