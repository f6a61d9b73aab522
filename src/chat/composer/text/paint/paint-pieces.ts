import type { EmojiAtom, RichTextModel } from '../model/types.ts';
import { RichFlag, highlightRichText } from './highlight-rich-text.ts';
import { richPieceClass } from './piece-look.ts';
import type { MirrorLine } from './text-mirror.ts';

/** A stretch of text with one look, in one direction and on one line of the screen. */
export interface PaintPiece {
  /** Where it begins in the display text. */
  readonly at: number;
  readonly text: string;
  readonly className: string;
  /** From the left edge of the paint layer, or from the right one when the text runs from right to left. */
  readonly x: number;
  readonly rtl: boolean;
  readonly top: number;
  readonly height: number;
  /** The middle of its letters, which fonts put at different heights of a line. */
  readonly middle: number;
  readonly emoji?: EmojiAtom;
}

/** A part of the text by its height in pixels, from the top of the paint layer. */
export interface PaintWindow {
  readonly top: number;
  readonly bottom: number;
}

/** A line of the text, which can break into many on the screen. */
interface LineLayout extends Pick<MirrorLine, 'node' | 'text'> {
  /** Where it begins in the display text. */
  readonly at: number;
  readonly mayRunLeft: boolean;
  /** The first character that is not above the window. */
  readonly visibleFrom: number;
}

/** A part of one line with one look. */
interface Stretch {
  readonly line: LineLayout;
  readonly start: number;
  readonly end: number;
  readonly flags: number;
}

/** What of a stretch stands in one rectangle: on one line of the screen and in one direction. */
interface Fragment {
  readonly start: number;
  readonly end: number;
  readonly rect: DOMRect;
}

const RTL_CHAR_PATTERN = /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC\u{10800}-\u{10BFF}\u{1E800}-\u{1EBFF}]/u;
const SOFT_HYPHEN = '\u00AD';
/** Where the search for the end of the first fragment begins. */
const USUAL_LINE_CHARS = 80;

/** Finds where the mirror has the pieces of a text. Measuring is what costs, so nothing outside the window is measured. */
export function computePaintPieces(
  model: RichTextModel,
  mirrorLines: readonly MirrorLine[],
  layer: HTMLElement,
  window: PaintWindow,
): PaintPiece[] {
  const origin = layer.getBoundingClientRect();
  const style = getComputedStyle(layer);
  const lineHeight = Number.parseFloat(style.lineHeight) || undefined;
  const lines = linesWithin(mirrorLines, origin.top + window.top, origin.top + window.bottom, style.direction);
  const emoji = new Map(model.atoms.map((atom) => [atom.dStart, atom.emoji]));
  const pieces: PaintPiece[] = [];
  for (const { line, start, end, flags } of stretchesOf(model, lines)) {
    const isEmoji = (flags & RichFlag.EMOJI) !== 0;
    const className = richPieceClass(flags);
    for (const fragment of isEmoji ? charactersOf(line, start, end) : fragmentsOf(line, start, end)) {
      const { rect } = fragment;
      if (rect.top > origin.top + window.bottom) return pieces;
      const text = shownText(line, fragment);
      if (!className && !text.trim()) continue;
      const rtl = line.mayRunLeft && runsLeft(line, fragment);
      const middle = (rect.top + rect.bottom) / 2 - origin.top;
      pieces.push({
        at: line.at + fragment.start,
        text,
        className,
        x: rtl ? origin.right - rect.right : rect.left - origin.left,
        rtl,
        top: lineHeight ? middle - lineHeight / 2 : rect.top - origin.top,
        height: lineHeight ?? rect.height,
        middle,
        emoji: isEmoji ? emoji.get(line.at + fragment.start) : undefined,
      });
    }
  }
  return pieces;
}

function linesWithin(lines: readonly MirrorLine[], top: number, bottom: number, direction: string): LineLayout[] {
  const within: LineLayout[] = [];
  const first = findFirst(lines.length, (index) => (lines[index]?.element.getBoundingClientRect().bottom ?? 0) > top);
  let at = lines.slice(0, first).reduce((length, { text }) => length + text.length + 1, 0);
  for (const { element, node, text } of lines.slice(first)) {
    const box = element.getBoundingClientRect();
    if (box.top > bottom) break;
    const isBelow = (index: number) => (rectsOf(node, index, index + 1).at(-1)?.bottom ?? 0) > top;
    const visibleFrom = box.top < top ? findFirst(text.length, isBelow) : 0;
    within.push({ node, text, at, visibleFrom, mayRunLeft: direction === 'rtl' || RTL_CHAR_PATTERN.test(text) });
    at += text.length + 1;
  }
  return within;
}

function stretchesOf({ display, atoms }: RichTextModel, lines: readonly LineLayout[]): Stretch[] {
  const [first] = lines;
  const last = lines.at(-1);
  if (!first || !last) return [];
  const stretches: Stretch[] = [];
  const rest = lines.values();
  let line = rest.next().value ?? first;
  let at = first.at;
  for (const { text, flags } of highlightRichText(display, atoms, first.at, last.at + last.text.length)) {
    for (const { 0: stretch, index } of text.matchAll(/[^\n\t]+/g)) {
      while (at + index >= line.at + line.text.length) line = rest.next().value ?? last;
      const start = at + index - line.at;
      const end = start + stretch.length;
      if (end > line.visibleFrom) stretches.push({ line, start: Math.max(start, line.visibleFrom), end, flags });
    }
    at += text.length;
  }
  return stretches;
}

/** Lines break and directions change between fragments; the longest text with one rectangle is one. */
function* fragmentsOf({ node, text }: LineLayout, start: number, end: number): Generator<Fragment> {
  let guess = USUAL_LINE_CHARS;
  for (let from = start; from < end;) {
    const isWhole = (to: number) => rectsOf(node, from, to).length < 2;
    let whole = from;
    let step = guess;
    while (whole < end && isWhole(Math.min(end, whole + step))) {
      whole = Math.min(end, whole + step);
      step *= 2;
    }
    const beyond = Math.min(end, whole + step);
    let to = whole === end ? end : whole + findFirst(beyond - whole, (more) => !isWhole(whole + more + 1));
    // A character of two units is never cut in half, whatever its halves measure.
    if (to < end && /[\uDC00-\uDFFF]/.test(text.charAt(to))) to--;
    to = Math.max(to, from + 1);
    const [rect] = rectsOf(node, from, to);
    if (rect) yield { start: from, end: to, rect };
    guess = to - from;
    from = to;
  }
}

function* charactersOf({ node }: LineLayout, start: number, end: number): Generator<Fragment> {
  for (let at = start; at < end; at++) {
    const [rect] = rectsOf(node, at, at + 1);
    if (rect) yield { start: at, end: at + 1, rect };
  }
}

/** A soft hyphen shows where a line breaks at it. */
function shownText({ node, text }: LineLayout, { start, end, rect }: Fragment): string {
  const shown = text.slice(start, end);
  if (!shown.endsWith(SOFT_HYPHEN)) return shown;
  const next = rectsOf(node, end, end + 1)[0];
  return next && next.top > rect.top + 1 ? `${shown.slice(0, -1)}-` : shown;
}

function runsLeft({ node, text }: LineLayout, { start, end, rect }: Fragment): boolean {
  const firstEnd = start + ((text.codePointAt(start) ?? 0) > 0xffff ? 2 : 1);
  const first = firstEnd < end ? rectsOf(node, start, firstEnd)[0] : undefined;
  return first !== undefined && first.left > rect.left + 0.5;
}

function rectsOf(node: Text, start: number, end: number): DOMRect[] {
  const range = document.createRange();
  range.setStart(node, Math.min(start, node.length));
  range.setEnd(node, Math.min(end, node.length));
  return Array.from(range.getClientRects()).filter(({ height }) => height > 0);
}

/** The first of `count` positions where a test holds that holds for all behind it; `count` when there is none. */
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

/** Moves each piece so that its letters stand where the mirror has them: bold or another script can sit differently. */
export function alignPaintPieces(layer: HTMLElement, pieces: readonly PaintPiece[]): void {
  const { top } = layer.getBoundingClientRect();
  const shifts = Array.from(layer.children, (element, index) => {
    const letter = element.firstChild?.firstChild ?? element.firstChild;
    const [rect] = letter instanceof Text ? rectsOf(letter, 0, letter.length) : [];
    const piece = pieces[index];
    return rect && piece ? piece.middle - ((rect.top + rect.bottom) / 2 - top) : 0;
  });
  shifts.forEach((shift, index) => {
    const element = layer.children[index];
    if (!(element instanceof HTMLElement) || Math.abs(shift) < 0.01) return;
    element.style.marginTop = `${(Number.parseFloat(element.style.marginTop) || 0) + shift}px`;
  });
}
