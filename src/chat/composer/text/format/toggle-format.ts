// Formats are plain-text markers: these commands add or remove characters that the user could also type.
import {
  FORMAT_MARKERS,
  findMarkerWrap,
  runAfter,
  runBefore,
  toggleInlineMarker,
  trimRange,
  type FormatMarker,
} from './inline-markers.ts';
import { applyPerLine, lineRangesOf } from './line-edits.ts';
import type { FormatKind, SelectedText, TextRange } from './types.ts';

const QUOTE_PREFIX = /^(?:>>> |> ?)/;
const CODE_FENCE = '```';
const OPENING_FENCE = /(?:^|\n)(```[^\n]*\n)$/;
const CLOSING_FENCE = /^\n```(?=\n|$)/;

/** Adds the format to the selection, or removes it if the whole selection has it. */
export function toggleFormat(text: string, start: number, end: number, kind: FormatKind): SelectedText {
  if (kind === 'quote') return toggleQuote(text, start, end);
  const spansLines = text.slice(start, end).includes('\n');
  if (!spansLines) return toggleInlineMarker(text, start, end, FORMAT_MARKERS[kind]);
  return kind === 'code' ? toggleCodeBlock(text, start, end) : toggleOnLines(text, start, end, FORMAT_MARKERS[kind]);
}

/** The formats of the whole selection. For several lines, only quotes are detected. */
export function activeFormats(text: string, start: number, end: number): Set<FormatKind> {
  const active = new Set<FormatKind>();
  if (start === end) return active;
  if (isQuoted(text, lineRangesOf(text, start, end))) active.add('quote');
  if (text.slice(start, end).includes('\n')) return active;
  for (const [kind, marker] of Object.entries(FORMAT_MARKERS) as [keyof typeof FORMAT_MARKERS, FormatMarker][]) {
    if (findMarkerWrap(text, start, end, marker)) active.add(kind);
  }
  return active;
}

/** Adds a quote level to the selected lines, or removes one if all of them are quoted. */
export function toggleQuote(text: string, start: number, end: number): SelectedText {
  const lines = lineRangesOf(text, start, end);
  const unquote = isQuoted(text, lines);
  const edit = (current: string, line: TextRange) => {
    const removed = unquote ? prefixOf(current, line).length : 0;
    const added = unquote ? '' : '> ';
    const change = added.length - removed;
    return { text: splice(current, line.start, line.start + removed, added), change, lead: change };
  };
  return applyPerLine(text, start, end, edit, lines);
}

/** Adds fence lines around the selection, or removes those directly around it. */
export function toggleCodeBlock(text: string, start: number, end: number): SelectedText {
  const before = text.slice(0, start);
  const after = text.slice(end);
  const opening = OPENING_FENCE.exec(before)?.[1];
  const closing = CLOSING_FENCE.exec(after)?.[0];
  if (opening && closing) {
    return {
      text: before.slice(0, -opening.length) + text.slice(start, end) + after.slice(closing.length),
      start: start - opening.length,
      end: end - opening.length,
    };
  }
  const fence = `${before === '' || before.endsWith('\n') ? '' : '\n'}${CODE_FENCE}\n`;
  const ending = `\n${CODE_FENCE}${after === '' || after.startsWith('\n') ? '' : '\n'}`;
  return {
    text: before + fence + text.slice(start, end) + ending + after,
    start: start + fence.length,
    end: end + fence.length,
  };
}

/** Markers only work within a line, so each line gets its own. Lines that already have them are left alone. */
function toggleOnLines(text: string, start: number, end: number, marker: FormatMarker): SelectedText {
  const segments = lineRangesOf(text, start, end)
    .map((line) => ({ start: Math.max(line.start, start), end: Math.min(line.end, end) }))
    .filter((segment) => text.slice(segment.start, segment.end).trim())
    .map((segment) => withCutOffMarkers(text, segment, marker));
  const plain = segments.filter((segment) => !findMarkerWrap(text, segment.start, segment.end, marker));
  const edit = (current: string, segment: TextRange) => {
    const toggled = toggleInlineMarker(current, segment.start, segment.end, marker);
    const content = trimRange(current, segment.start, segment.end);
    return {
      text: toggled.text,
      change: toggled.text.length - current.length,
      lead: content.start === segment.start ? toggled.start - content.start : 0,
    };
  };
  const from = Math.min(start, segments[0]?.start ?? start);
  const to = Math.max(end, segments.at(-1)?.end ?? end);
  return applyPerLine(text, from, to, edit, plain.length > 0 ? plain : segments);
}

/**
 * Dragging from the first to the last word leaves the outer markers unselected; the text is still recognised as
 * formatted.
 */
function withCutOffMarkers(text: string, segment: TextRange, marker: FormatMarker): TextRange {
  const whole = {
    start: segment.start - runBefore(text, segment.start, marker.char),
    end: segment.end + runAfter(text, segment.end, marker.char),
  };
  return findMarkerWrap(text, whole.start, whole.end, marker)?.side === 'inside' ? whole : segment;
}

const isQuoted = (text: string, lines: readonly TextRange[]): boolean => lines.every((line) => prefixOf(text, line));

const prefixOf = (text: string, line: TextRange): string =>
  QUOTE_PREFIX.exec(text.slice(line.start, line.end))?.[0] ?? '';

const splice = (text: string, start: number, end: number, inserted: string): string =>
  text.slice(0, start) + inserted + text.slice(end);
