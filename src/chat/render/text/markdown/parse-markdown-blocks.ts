// Parses the chat's dialect of markdown from the outside in: a quote that extends to the end of the message, fenced
// code, quoted lines, and then paragraphs. Malformed input and everything beyond the limits remains text.
import { findFences } from './fenced-code.ts';
import { parseParagraphBlocks } from './parse-paragraph-blocks.ts';
import type { CellBudget } from './tables.ts';
import type { MarkdownBlock } from './types.ts';

const MAX_QUOTE_DEPTH = 8;
const MAX_TABLE_CELLS = 2000;
const REST_QUOTE = /(?<![^\n])>>>(?=[ \t\n]|$)[ \t]*/g;
const QUOTE_LINE = /^>+(?:[ \t]|$)/;

/** Shared state while parsing one message. */
interface Parse {
  readonly documentMode: boolean;
  readonly budget: CellBudget;
}

/** Documents support six levels of headings, messages three. */
export function parseMarkdownBlocks(text: string, documentMode = false): MarkdownBlock[] {
  const parse: Parse = { documentMode, budget: { cells: MAX_TABLE_CELLS } };
  const marker = findRestQuote(text);
  if (!marker) return parseFencedBlocks(text, 0, parse);
  return [
    ...parseFencedBlocks(text.slice(0, marker.start), 0, parse),
    { type: 'quote', blocks: parseFencedBlocks(text.slice(marker.end), 1, parse) },
  ];
}

function findRestQuote(text: string): { readonly start: number; readonly end: number } | undefined {
  if (!text.includes('>>>')) return undefined;
  const fences = findFences(text);
  let fence = 0;
  for (const { 0: marker, index } of text.matchAll(REST_QUOTE)) {
    while ((fences[fence]?.end ?? Infinity) <= index) fence++;
    if ((fences[fence]?.start ?? Infinity) > index) return { start: index, end: index + marker.length };
  }
  return undefined;
}

function parseFencedBlocks(text: string, depth: number, parse: Parse): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  let at = 0;
  for (const { start, end, code, lang } of findFences(text)) {
    parseQuoteLines(text.slice(at, start), depth, parse, blocks);
    if (code.trim()) blocks.push({ type: 'code', code, ...(lang && { lang }) });
    else blocks.push({ type: 'text', text: text.slice(start, end) });
    at = end;
  }
  parseQuoteLines(text.slice(at), depth, parse, blocks);
  return blocks;
}

function parseQuoteLines(text: string, depth: number, parse: Parse, blocks: MarkdownBlock[]): void {
  const addParagraphs = (paragraphs: string) => {
    if (!paragraphs) return;
    for (const block of parseParagraphBlocks(paragraphs, parse.documentMode, parse.budget)) blocks.push(block);
  };
  if (!text.includes('>')) return addParagraphs(text);
  const lines = text.split('\n');
  for (let start = 0, end = 0; start < lines.length; start = end) {
    const quoted = QUOTE_LINE.test(lines[start] ?? '');
    while (end < lines.length && QUOTE_LINE.test(lines[end] ?? '') === quoted) end++;
    const stretch = lines.slice(start, end);
    if (!quoted) {
      addParagraphs(stretch.join('\n'));
      continue;
    }
    const inner = stretch.map((line) => line.replace(/^>[ \t]?/, '')).join('\n');
    blocks.push({
      type: 'quote',
      blocks: depth < MAX_QUOTE_DEPTH ? parseFencedBlocks(inner, depth + 1, parse) : [{ type: 'text', text: inner }],
    });
  }
}
