// The positions of a bottom sheet and the rules for dragging it. Offsets are distances below full height, in pixels.

export type SheetSnap = 'peek' | 'full' | 'closed';

export interface SheetSnaps extends Readonly<Record<SheetSnap, number>> {
  readonly full: 0;
}

const PEEK_SHARE = 0.56;
const PEEK_LEAST_PX = 340;
/** Keeps a part of the sheet hidden, as a hint that there is more. */
const PEEK_HIDDEN_PX = 80;

export function sheetSnaps(height: number): SheetSnaps {
  const visible = Math.round(Math.min(Math.max(PEEK_SHARE * height, PEEK_LEAST_PX), height - PEEK_HIDDEN_PX));
  return { closed: height, peek: Math.max(0, height - visible), full: 0 };
}

/** 0 at the half-open position, 1 at full height. */
export const sheetExpansion = (offset: number, { peek }: SheetSnaps): number =>
  peek > 0 ? clamp(1 - offset / peek, 0, 1) : 1;

/** The opacity of the dark overlay behind the sheet. */
export function overlayOpacity(offset: number, snaps: SheetSnaps): number {
  const way = snaps.closed - snaps.peek;
  const visibility = way > 0 ? clamp(1 - (offset - snaps.peek) / way, 0, 1) : 1;
  return visibility * (0.45 + 0.35 * sheetExpansion(offset, snaps));
}

/**
 * Splits a drag step: dragging up first raises the sheet and then scrolls its content; dragging down first scrolls back
 * and then lowers the sheet.
 */
export function splitDragDelta(
  dy: number,
  offset: number,
  scrollTop: number,
  { closed }: SheetSnaps,
): { readonly offset: number; readonly scrollTop: number } {
  if (dy < 0) {
    const rise = Math.min(offset, -dy);
    return { offset: offset - rise, scrollTop: scrollTop - dy - rise };
  }
  const back = Math.min(scrollTop, dy);
  return { offset: Math.min(closed, offset + dy - back), scrollTop: scrollTop - back };
}

export interface TouchSample {
  readonly y: number;
  readonly ms: number;
}

const SPEED_WINDOW_MS = 100;

/** In pixels per millisecond; positive is downwards. */
export function releaseSpeed(samples: readonly TouchSample[], endMs: number): number {
  const recent = samples.filter(({ ms }) => endMs - ms < SPEED_WINDOW_MS);
  const [first, last] = [recent[0], recent.at(-1)];
  return first && last && last.ms > first.ms ? (last.y - first.y) / (last.ms - first.ms) : 0;
}

const FLICK_PX_PER_MS = 0.4;
/** A downward flick from further up than this stops at the half-open position. */
const NEAR_PEEK_PX = 8;
const CLOSE_SHARE = 0.3;

/** The position to which the sheet moves after it is released. */
export function pickReleaseSnap(offset: number, speed: number, { closed, peek }: SheetSnaps): SheetSnap {
  if (speed <= -FLICK_PX_PER_MS) return 'full';
  if (speed >= FLICK_PX_PER_MS) return offset < peek - NEAR_PEEK_PX ? 'peek' : 'closed';
  if (offset > peek + CLOSE_SHARE * (closed - peek)) return 'closed';
  return offset < peek / 2 ? 'full' : 'peek';
}

const clamp = (value: number, least: number, most: number): number => Math.min(Math.max(value, least), most);
