import { findFences } from './fenced-code.ts';
import { isEscaped } from './is-escaped.ts';

export interface CodePiece {
  readonly code: boolean;
  readonly value: string;
}

const CODE_SPAN = /`([^`\n]+)`/g;

/** Splits a text at its inline code. Code pieces don't include the backticks. */
export function splitInlineCode(text: string): CodePiece[] {
  const pieces: CodePiece[] = [];
  let at = 0;
  for (const { start, end } of findCodeSpans(text)) {
    if (start > at) pieces.push({ code: false, value: text.slice(at, start) });
    pieces.push({ code: true, value: text.slice(start + 1, end - 1) });
    at = end;
  }
  if (at < text.length) pieces.push({ code: false, value: text.slice(at) });
  return pieces;
}

/** Replaces all code with spaces, so that positions remain valid in the original text. */
export function maskCodeSpans(text: string): string {
  if (!text.includes('`') && !text.includes('~~~')) return text;
  let masked = '';
  let at = 0;
  for (const { start, end, code } of findFences(text)) {
    if (!code.trim()) continue;
    masked += maskInlineCode(text.slice(at, start)) + blank(text.slice(start, end));
    at = end;
  }
  return masked + maskInlineCode(text.slice(at));
}

function maskInlineCode(text: string): string {
  let masked = '';
  let at = 0;
  for (const { start, end } of findCodeSpans(text)) {
    masked += text.slice(at, start) + blank(text.slice(start, end));
    at = end;
  }
  return masked + text.slice(at);
}

function findCodeSpans(text: string): { readonly start: number; readonly end: number }[] {
  const spans = [];
  CODE_SPAN.lastIndex = 0;
  for (let match = CODE_SPAN.exec(text); match; match = CODE_SPAN.exec(text)) {
    if (isEscaped(text, match.index)) CODE_SPAN.lastIndex = match.index + 1;
    else spans.push({ start: match.index, end: CODE_SPAN.lastIndex });
  }
  return spans;
}

const blank = (text: string): string => text.replace(/[^\n]/g, ' ');
