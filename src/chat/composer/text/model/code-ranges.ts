import { isEscaped } from '#src/chat/render/text/markdown/is-escaped.ts';
import type { TextRange } from '../format/types.ts';

const FENCE_LINE = /^\s*(?:```|~~~)/;
const CODE_SPAN = /`[^`\n]+`/g;

/** Whether a line opens or closes a fenced block. */
export const isFenceLine = (line: string): boolean => FENCE_LINE.test(line);

/** The ranges of a text that are code, where references aren't converted. An unclosed block extends to the end. */
export function codeRanges(text: string): TextRange[] {
  if (!text.includes('`') && !text.includes('~~~')) return [];
  const ranges: TextRange[] = [];
  let fence: number | undefined;
  let lineStart = 0;
  for (const line of text.split('\n')) {
    const lineEnd = lineStart + line.length;
    if (isFenceLine(line)) {
      if (fence !== undefined) ranges.push({ start: fence, end: lineEnd });
      fence = fence === undefined ? lineStart : undefined;
    } else if (fence === undefined) {
      for (const span of codeSpans(line)) ranges.push({ start: lineStart + span.start, end: lineStart + span.end });
    }
    lineStart = lineEnd + 1;
  }
  if (fence !== undefined) ranges.push({ start: fence, end: text.length });
  return ranges;
}

/** Inline code in a line, including the backticks. */
export function codeSpans(line: string): TextRange[] {
  const spans: TextRange[] = [];
  CODE_SPAN.lastIndex = 0;
  for (let match = CODE_SPAN.exec(line); match; match = CODE_SPAN.exec(line)) {
    if (isEscaped(line, match.index)) CODE_SPAN.lastIndex = match.index + 1;
    else spans.push({ start: match.index, end: CODE_SPAN.lastIndex });
  }
  return spans;
}
