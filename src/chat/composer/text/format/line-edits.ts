import type { SelectedText, TextRange } from './types.ts';

export interface LineEdit {
  readonly text: string;
  /** The change of the text's length. */
  readonly change: number;
  /** How far to shift a selection that starts on this line. */
  readonly lead: number;
}

/**
 * The lines that a selection touches, without their newlines. If the selection ends directly after a newline, the next
 * line isn't included.
 */
export function lineRangesOf(text: string, start: number, end: number): TextRange[] {
  const lines: TextRange[] = [];
  let from = text.slice(0, start).lastIndexOf('\n') + 1;
  for (;;) {
    const newline = text.indexOf('\n', from);
    lines.push({ start: from, end: newline < 0 ? text.length : newline });
    if (newline < 0 || newline >= end || (start < end && newline === end - 1)) return lines;
    from = newline + 1;
  }
}

/** Edits lines from last to first, so that the positions of earlier lines stay valid. */
export function applyPerLine(
  text: string,
  start: number,
  end: number,
  edit: (text: string, line: TextRange) => LineEdit,
  lines: readonly TextRange[],
): SelectedText {
  let edited = text;
  let newStart = start;
  let newEnd = end;
  for (const line of lines.toReversed()) {
    const { text: next, change, lead } = edit(edited, line);
    edited = next;
    newEnd += change;
    if (line.start <= start) newStart = Math.max(line.start, start + lead);
  }
  return { text: edited, start: newStart, end: Math.max(newStart, newEnd) };
}
