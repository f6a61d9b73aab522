// Determines the syntax of each character while a message is being written.
import type { TextRange } from '../format/types.ts';
import { codeSpans, isFenceLine } from '../model/code-ranges.ts';
import type { RichTextAtom } from '../model/types.ts';

export const RichFlag = {
  /** A character that only formats others. */
  MARKER: 1,
  BOLD: 2,
  ITALIC: 4,
  UNDERLINE: 8,
  STRIKE: 16,
  SPOILER: 32,
  CODE: 64,
  MENTION: 128,
  LINK: 256,
  QUOTE: 512,
  HEADING: 1024,
  SUBTEXT: 2048,
  CODE_BLOCK: 4096,
  LIST: 8192,
  EMOJI: 16384,
} as const;

/** Consecutive characters with the same flags. */
export interface RichRun {
  readonly text: string;
  readonly flags: number;
}

const BLOCK_QUOTE = '>>> ';
const QUOTES = /^(?:> )+/;
const HEADING = /^#{1,6} (?=\S)/;
const SUBTEXT = /^-# (?=\S)/;
const LIST_ITEM = /^\s*(?:[-*+]|\d{1,9}[.)]) (?=\S)/;

/** Replaces text that has already been parsed, so that later patterns don't match in it. */
const MASK_CHAR = '\uE000';
const MAY_HAVE_SPANS = /[\\*_~|`¯]|:\/\//;
const SHRUG = /¯\\{1,2}_\(ツ\)_\/¯/g;
const ESCAPE = /\\[\\`*_~|#>\-+=.!()[\]]/g;
const LINK = /\b(?:https?|wss?):\/\/[^\s<>|]*[^\s<>|.,;:!?)\]*_~]/g;
const INLINE_STYLE_RULES = [
  { pattern: /\*\*.+?\*\*(?!\*)/g, flag: RichFlag.BOLD, size: 2 },
  { pattern: /__.+?__(?!_)/g, flag: RichFlag.UNDERLINE, size: 2 },
  { pattern: /~~.+?~~(?!~)/g, flag: RichFlag.STRIKE, size: 2 },
  { pattern: /\|\|.+?\|\|(?!\|)/g, flag: RichFlag.SPOILER, size: 2 },
  { pattern: /(?<!\w)\*(?!\s)[^*]+(?<!\s)\*(?![\w*])/g, flag: RichFlag.ITALIC, size: 1 },
  { pattern: /(?<!\w)_[^_]+_(?!\w)/g, flag: RichFlag.ITALIC, size: 1 },
];

/**
 * The runs of a text between the line start `from` and the line end `to`. Earlier text only determines whether a code
 * block is open.
 */
export function highlightRichText(
  display: string,
  atoms: readonly RichTextAtom[],
  from = 0,
  to = display.length,
): RichRun[] {
  const flags = new Uint16Array(to - from);
  for (const { dStart, dEnd, emoji } of atoms) {
    if (dStart >= from && dEnd <= to) {
      flags.fill(emoji ? RichFlag.EMOJI : RichFlag.MENTION, dStart - from, dEnd - from);
    }
  }
  let isCode = false;
  let isQuote = false;
  for (let start = 0; start <= to;) {
    const newline = display.indexOf('\n', start);
    const end = newline < 0 ? display.length : newline;
    const line = display.slice(start, end);
    const isFence = isFenceLine(line);
    if (!isFence && !isCode && line.startsWith(BLOCK_QUOTE)) isQuote = true;
    if (start >= from) {
      const lineFlags = flags.subarray(start - from, end - from);
      if (isFence) lineFlags.fill(RichFlag.CODE_BLOCK | RichFlag.MARKER);
      else if (isCode) lineFlags.fill(RichFlag.CODE_BLOCK);
      else markLine(line, lineFlags, isQuote);
    }
    if (isFence) isCode = !isCode;
    start = end + 1;
  }
  return toRuns(display, flags, from);
}

function markLine(line: string, flags: Uint16Array, isInQuote: boolean): void {
  const quotes = line.startsWith(BLOCK_QUOTE) ? BLOCK_QUOTE : (QUOTES.exec(line)?.[0] ?? '');
  const quoteFlag = isInQuote || quotes ? RichFlag.QUOTE : 0;
  flags.fill(RichFlag.MARKER | quoteFlag, 0, quotes.length);

  const rest = line.slice(quotes.length);
  const heading = HEADING.exec(rest)?.[0];
  const prefix = heading ?? SUBTEXT.exec(rest)?.[0];
  const list = prefix ? undefined : LIST_ITEM.exec(rest)?.[0];
  const at = quotes.length + (prefix ?? list ?? '').length;
  flags.fill((list ? RichFlag.LIST : RichFlag.MARKER) | quoteFlag, quotes.length, at);
  const lineFlag = prefix ? (heading ? RichFlag.HEADING : RichFlag.SUBTEXT) : 0;
  markInlineSpans(line.slice(at), flags, at, quoteFlag | lineFlag);
}

/** Marks the rest of a line, which starts at index `offset` of the flags. */
function markInlineSpans(text: string, flags: Uint16Array, offset: number, baseFlags: number): void {
  const rest = flags.subarray(offset);
  if (MAY_HAVE_SPANS.test(text)) markSpans(text, rest);
  if (baseFlags) rest.forEach((flag, index) => (rest[index] = flag | baseFlags));
}

function markSpans(text: string, flags: Uint16Array): void {
  const add = (flag: number, start: number, end: number) => {
    for (let at = start; at < end; at++) flags[at] = (flags[at] ?? 0) | flag;
  };
  let open = mask(text, marked(flags));
  open = mask(open, matches(open, SHRUG));

  const escapes = matches(open, ESCAPE);
  for (const { start } of escapes) add(RichFlag.MARKER, start, start + 1);
  open = mask(open, escapes);

  const code = codeSpans(open);
  for (const { start, end } of code) {
    add(RichFlag.CODE, start, end);
    add(RichFlag.MARKER, start, start + 1);
    add(RichFlag.MARKER, end - 1, end);
  }
  open = mask(open, code);

  const links = matches(open, LINK);
  for (const { start, end } of links) add(RichFlag.LINK, start, end);
  open = mask(open, links);

  for (const { pattern, flag, size } of INLINE_STYLE_RULES) {
    // Masks only the markers, because the enclosed text can have further formats.
    const markers = matches(open, pattern).flatMap(({ start, end }) => {
      add(flag, start, end);
      return [
        { start, end: start + size },
        { start: end - size, end },
      ];
    });
    for (const { start, end } of markers) add(RichFlag.MARKER, start, end);
    open = mask(open, markers);
  }
}

const matches = (text: string, pattern: RegExp): TextRange[] =>
  Array.from(text.matchAll(pattern), ({ 0: match, index }) => ({ start: index, end: index + match.length }));

/** Ranges that already have flags: the atoms, which are marked first. */
function marked(flags: Uint16Array): TextRange[] {
  const ranges: TextRange[] = [];
  flags.forEach((flag, index) => flag && ranges.push({ start: index, end: index + 1 }));
  return ranges;
}

function mask(text: string, ranges: readonly TextRange[]): string {
  let masked = '';
  let at = 0;
  for (const { start, end } of ranges) {
    masked += text.slice(at, start) + MASK_CHAR.repeat(end - start);
    at = end;
  }
  return masked + text.slice(at);
}

function toRuns(display: string, flags: Uint16Array, from: number): RichRun[] {
  const runs: RichRun[] = [];
  for (let start = 0; start < flags.length;) {
    const flag = flags[start] ?? 0;
    let end = start + 1;
    while (end < flags.length && flags[end] === flag) end++;
    runs.push({ text: display.slice(from + start, from + end), flags: flag });
    start = end;
  }
  return runs;
}
