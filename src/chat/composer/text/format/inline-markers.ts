import type { FormatKind, SelectedText, TextRange } from './types.ts';

export interface FormatMarker {
  readonly char: string;
  /** How many of the characters formatting adds on each side. */
  readonly size: number;
  /** Whether a range has the format, given the number of these characters directly before and after it. */
  readonly has: (before: number, after: number) => boolean;
}

const PAIR = { size: 2, has: (before: number, after: number) => Math.min(before, after) >= 2 };

/** Bold and italic share the asterisk: two mean bold, one means italic, three mean both. */
export const FORMAT_MARKERS: Readonly<Record<Exclude<FormatKind, 'quote'>, FormatMarker>> = {
  bold: { char: '*', ...PAIR },
  italic: { char: '*', size: 1, has: (before, after) => Math.min(before, after) % 2 === 1 },
  underline: { char: '_', ...PAIR },
  strike: { char: '~', ...PAIR },
  spoiler: { char: '|', ...PAIR },
  code: { char: '`', size: 1, has: (before, after) => Math.min(before, after) >= 1 },
};

const MARKER_CHARS = new Set(Object.values(FORMAT_MARKERS).map(({ char }) => char));

/** The markers of a range: outside it, or inside it because they were selected too. */
export interface MarkerWrap extends TextRange {
  readonly side: 'outside' | 'inside';
}

/** Adds or removes a format for a range within one line. The words stay selected. */
export function toggleInlineMarker(text: string, start: number, end: number, marker: FormatMarker): SelectedText {
  const { size } = marker;
  const inner = trimRange(text, start, end);
  const wrap = findMarkerWrap(text, start, end, marker);
  if (wrap?.side === 'outside') {
    return {
      text: text.slice(0, wrap.start - size) + text.slice(wrap.start, wrap.end) + text.slice(wrap.end + size),
      start: inner.start - size,
      end: inner.end - size,
    };
  }
  if (wrap) {
    return {
      text: text.slice(0, inner.start) + text.slice(inner.start + size, inner.end - size) + text.slice(inner.end),
      start: inner.start,
      end: inner.end - 2 * size,
    };
  }
  const markers = marker.char.repeat(size);
  return {
    text: text.slice(0, inner.start) + markers + text.slice(inner.start, inner.end) + markers + text.slice(inner.end),
    start: inner.start + size,
    end: inner.end + size,
  };
}

export function findMarkerWrap(text: string, start: number, end: number, marker: FormatMarker): MarkerWrap | undefined {
  const inner = trimRange(text, start, end);
  const outer = findOuterMarkers(text, inner.start, inner.end, marker);
  if (outer) return { ...outer, side: 'outside' };
  const length = inner.end - inner.start;
  if (length < 2 * marker.size) return undefined;
  const first = runAfter(text, inner.start, marker.char);
  const isWrapped = first < length && marker.has(first, runBefore(text, inner.end, marker.char));
  return isWrapped ? { ...inner, side: 'inside' } : undefined;
}

/** The range that is directly enclosed by the marker, skipping balanced markers of other formats. */
function findOuterMarkers(text: string, start: number, end: number, marker: FormatMarker): TextRange | undefined {
  let range = { start, end };
  while (!marker.has(runBefore(text, range.start, marker.char), runAfter(text, range.end, marker.char))) {
    const other = text[range.start - 1];
    if (other === undefined || other === marker.char || !MARKER_CHARS.has(other)) return undefined;
    const run = runBefore(text, range.start, other);
    if (run !== runAfter(text, range.end, other)) return undefined;
    range = { start: range.start - run, end: range.end + run };
  }
  return range;
}

/** The range without surrounding white space; an empty range at its end if there is nothing else. */
export function trimRange(text: string, start: number, end: number): TextRange {
  let from = start;
  let to = end;
  while (from < to && isSpace(text, from)) from++;
  while (to > from && isSpace(text, to - 1)) to--;
  return { start: from, end: to };
}

const isSpace = (text: string, index: number): boolean => /\s/.test(text.charAt(index));

/** Counts consecutive occurrences of a character directly before an index. */
export function runBefore(text: string, index: number, char: string): number {
  let at = index;
  while (at > 0 && text[at - 1] === char) at--;
  return index - at;
}

export function runAfter(text: string, index: number, char: string): number {
  let at = index;
  while (text[at] === char) at++;
  return at - index;
}
