import type { EmojiAtom, RichTextModel } from '../model/types.ts';
import { RichFlag, highlightRichText } from './highlight-rich-text.ts';
import { richPieceClass } from './rich-piece-class.ts';
import { createRuler, type MirrorLine, type RectsOf } from './text-mirror.ts';

/** Consecutive text with the same format and direction, within one visual line. */
export interface PaintPiece {
  /** The index of its first character in the displayed text. */
  readonly at: number;
  readonly text: string;
  readonly className: string;
  /** The distance from the left edge of the paint layer, or from the right edge for right-to-left text. */
  readonly x: number;
  readonly rtl: boolean;
  readonly top: number;
  readonly height: number;
  /** The vertical centre of its letters, which depends on the font. */
  readonly middle: number;
  readonly emoji?: EmojiAtom | undefined;
}

/** A vertical range in pixels from the top of the paint layer. */
export interface PaintWindow {
  readonly top: number;
  readonly bottom: number;
}

/**
 * Cached measurements of lines that lie entirely within the window. They are valid until the text area's layout
 * changes.
 */
export type MeasuredLines = WeakMap<MirrorLine, { readonly styleKey: string; readonly pieces: readonly PaintPiece[] }>;

/** One line of the text, which may wrap into several visual lines. */
interface LineLayout {
  readonly line: MirrorLine;
  /** The index of its first character in the displayed text. */
  readonly at: number;
  readonly top: number;
  readonly isWhole: boolean;
  readonly stretches: Stretch[];
}

/** Part of a line with one format. */
interface Stretch {
  readonly start: number;
  readonly end: number;
  readonly flags: number;
}

/** The part of a stretch that has a single rectangle: within one visual line and one direction. */
interface Fragment {
  readonly start: number;
  readonly end: number;
  readonly rect: DOMRect;
}

const RTL_CHAR_PATTERN = /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC\u{10800}-\u{10BFF}\u{1E800}-\u{1EBFF}]/u;
const SOFT_HYPHEN = '\u00AD';
/** The first guess for the length of a fragment. */
const USUAL_LINE_CHARS = 80;

/**
 * Measures where the mirror shows each piece of the text. Measuring is expensive, so lines outside the window are
 * skipped and results are cached.
 */
export function computePaintPieces(
  model: RichTextModel,
  lines: readonly MirrorLine[],
  layer: HTMLElement,
  window: PaintWindow,
  measured: MeasuredLines,
): PaintPiece[] {
  const origin = layer.getBoundingClientRect();
  const style = getComputedStyle(layer);
  const layouts = linesWithin(lines, origin.top, window);
  addStyles(model, layouts);
  const emojiAt = new Map(model.atoms.map(({ dStart, emoji }) => [dStart, emoji]));
  return layouts.flatMap(({ line, at, top, isWhole, stretches }) => {
    const styleKey = stretches.map(({ end, flags }) => `${end} ${flags}`).join();
    const known = measured.get(line);
    let pieces = known?.styleKey === styleKey ? known.pieces : undefined;
    if (!pieces) {
      pieces = measureLine(line, stretches, { origin, top, style, window });
      if (isWhole) measured.set(line, { styleKey, pieces });
    }
    return pieces.map((piece) => ({
      ...piece,
      at: at + piece.at,
      top: top + piece.top,
      middle: top + piece.middle,
      emoji: emojiAt.get(at + piece.at),
    }));
  });
}

/** The lines within the window, without their formats yet. */
function linesWithin(lines: readonly MirrorLine[], originTop: number, window: PaintWindow): LineLayout[] {
  const layouts: LineLayout[] = [];
  const boxOf = (line: MirrorLine | undefined) => line?.element.getBoundingClientRect() ?? new DOMRect();
  const first = findFirst(lines.length, (index) => boxOf(lines[index]).bottom - originTop > window.top);
  let at = lines.slice(0, first).reduce((length, { text }) => length + text.length + 1, 0);
  for (const line of lines.slice(first)) {
    const box = boxOf(line);
    const top = box.top - originTop;
    if (top > window.bottom) break;
    const isWhole = top >= window.top && top + box.height <= window.bottom;
    layouts.push({ line, at, top, isWhole, stretches: [] });
    at += line.text.length + 1;
  }
  return layouts;
}

function addStyles({ display, atoms }: RichTextModel, layouts: readonly LineLayout[]): void {
  const [first] = layouts;
  const last = layouts.at(-1);
  if (!first || !last) return;
  let at = first.at;
  let index = 0;
  for (const { text, flags } of highlightRichText(display, atoms, first.at, last.at + last.line.text.length)) {
    for (const { 0: stretch, index: offset } of text.matchAll(/[^\n\t]+/g)) {
      while (at + offset >= (layouts[index + 1]?.at ?? Infinity)) index++;
      const start = at + offset - (layouts[index]?.at ?? 0);
      layouts[index]?.stretches.push({ start, end: start + stretch.length, flags });
    }
    at += text.length;
  }
}

interface Surroundings {
  readonly origin: DOMRect;
  /** The top of the line relative to the paint layer. */
  readonly top: number;
  readonly style: CSSStyleDeclaration;
  readonly window: PaintWindow;
}

/** The pieces of a line, relative to it. If the line extends beyond the window, only the visible ones. */
function measureLine(
  line: MirrorLine,
  stretches: readonly Stretch[],
  { origin, top, style, window }: Surroundings,
): PaintPiece[] {
  const pieces: PaintPiece[] = [];
  const { text } = line;
  const rectsOf = createRuler(line);
  const lineHeight = Number.parseFloat(style.lineHeight) || undefined;
  const mayRunLeft = style.direction === 'rtl' || RTL_CHAR_PATTERN.test(text);
  const isInWindow = (index: number) => (rectsOf(index, index + 1).at(-1)?.bottom ?? 0) - origin.top > window.top;
  const visibleFrom = top < window.top ? findFirst(text.length, isInWindow) : 0;
  for (const { start, end, flags } of stretches) {
    if (end <= visibleFrom) continue;
    const className = richPieceClass(flags);
    const longest = flags & RichFlag.EMOJI ? 1 : Infinity;
    for (const fragment of fragmentsOf(rectsOf, Math.max(start, visibleFrom), end, longest)) {
      const { rect } = fragment;
      if (rect.top - origin.top > window.bottom) return pieces;
      const shown = shownText(text, rectsOf, fragment);
      if (!className && !shown.trim()) continue;
      const rtl = mayRunLeft && runsLeft(text, rectsOf, fragment);
      const middle = (rect.top + rect.bottom) / 2 - origin.top - top;
      pieces.push({
        at: fragment.start,
        text: shown,
        className,
        x: rtl ? origin.right - rect.right : rect.left - origin.left,
        rtl,
        top: middle - (lineHeight ?? rect.height) / 2,
        height: lineHeight ?? rect.height,
        middle,
      });
    }
  }
  return pieces;
}

/**
 * Splits text where a line wraps or the direction changes: a fragment is the longest text with a single rectangle. Its
 * end is searched near the length of the previous fragment, then by bisection.
 */
function* fragmentsOf(rectsOf: RectsOf, start: number, end: number, longest: number): Generator<Fragment> {
  let guess = USUAL_LINE_CHARS;
  for (let from = start; from < end;) {
    const limit = Math.min(end, from + longest);
    let whole = from;
    let broken = limit + 1;
    let rect: DOMRect | undefined;
    let step = 2;
    while (whole + 1 < broken) {
      let to = (whole + broken) >> 1;
      if (broken > limit) to = Math.min(limit, whole === from ? from + guess : whole + (step *= 2));
      else if (whole === from) to = Math.max(from + 1, broken - (step *= 2));
      const rects = rectsOf(from, to);
      if (rects.length > 1 && to > from + 1) broken = to;
      else {
        whole = to;
        rect = rects[0];
      }
    }
    if (rect) yield { start: from, end: whole, rect };
    guess = whole - from;
    from = whole;
  }
}

/** A soft hyphen is only visible if the line wraps at it. */
function shownText(text: string, rectsOf: RectsOf, { start, end, rect }: Fragment): string {
  const shown = text.slice(start, end);
  if (!shown.endsWith(SOFT_HYPHEN)) return shown;
  const [next] = rectsOf(end, end + 1);
  return next && next.top > rect.top + 1 ? `${shown.slice(0, -1)}-` : shown;
}

function runsLeft(text: string, rectsOf: RectsOf, { start, end, rect }: Fragment): boolean {
  const firstEnd = start + ((text.codePointAt(start) ?? 0) > 0xffff ? 2 : 1);
  const [first] = firstEnd < end ? rectsOf(start, firstEnd) : [];
  return first !== undefined && first.left > rect.left + 0.5;
}

/**
 * The first of `count` indices for which `holds` is true, assuming that it is true for all later ones; `count` if there
 * is none.
 */
function findFirst(count: number, holds: (index: number) => boolean): number {
  let low = 0;
  let high = count;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (holds(middle)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/**
 * Shifts all pieces so that their letters align with the mirror's. Only the browser knows the vertical position of
 * letters in a line, but it is the same for all pieces, because no format changes the font.
 */
export function alignPaintPieces(layer: HTMLElement, pieces: readonly PaintPiece[]): void {
  const [piece] = pieces;
  const painted = layer.firstElementChild;
  const letters = painted?.querySelector('.rt-placeholder') ?? painted;
  const [rect] = letters instanceof HTMLElement ? createRuler({ element: letters })(0, 1) : [];
  if (!piece || !rect) return;
  const shift = piece.middle - ((rect.top + rect.bottom) / 2 - layer.getBoundingClientRect().top);
  const before = Number.parseFloat(layer.style.getPropertyValue('--rt-shift')) || 0;
  if (Math.abs(shift) > 0.01) layer.style.setProperty('--rt-shift', `${before + shift}px`);
}
