import { MAX_FORMULA_LENGTH } from './math.ts';
import { readTable, type CellBudget } from './tables.ts';
import type { ListBlock, MarkdownBlock } from './types.ts';

const MAX_LIST_DEPTH = 5;
const MAX_MATH_BLOCK = MAX_FORMULA_LENGTH + 4;
/** Text without such a line beginning and without a table's pipe is a single paragraph. */
const MAY_HAVE_STRUCTURE = /(?:^|\n)[^\S\n]*[-$=*_#+\d]|\|/;

/** Parses headings, lists, tables, rules and formulas, and the paragraphs between them. */
export function parseParagraphBlocks(text: string, documentMode: boolean, budget: CellBudget): MarkdownBlock[] {
  const mayHaveStructure = MAY_HAVE_STRUCTURE.test(text);
  if (!mayHaveStructure && !documentMode) return [{ type: 'text', text }];
  const blocks = mayHaveStructure ? parseLines(text.split('\n'), documentMode, budget) : paragraph(text);
  // A message without structure keeps all of its line breaks.
  return !documentMode && blocks.every(({ type }) => type === 'text') ? [{ type: 'text', text }] : blocks;
}

/** `buffer` collects the lines of a paragraph. While it isn't empty, no list is open. */
function parseLines(lines: readonly string[], documentMode: boolean, budget: CellBudget): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  const lists = new OpenLists();
  let buffer: string[] = [];
  const flush = () => {
    blocks.push(...paragraph(buffer.join('\n')), ...lists.close());
    buffer = [];
  };
  const add = (block: MarkdownBlock) => {
    flush();
    blocks.push(block);
  };

  for (let index = 0; index < lines.length; index++) {
    const line = lines[index] ?? '';
    const math = readMathBlock(lines, index);
    if (math) {
      add(math.block);
      index = math.last;
      continue;
    }
    const level = underlineLevel(line);
    if (level && buffer.at(-1)?.trim()) {
      const start = buffer.findLastIndex((text) => !text.trim()) + 1;
      const heading = buffer.splice(start).map((text) => text.trim());
      add({ type: 'heading', level, text: heading.join('\n') });
      continue;
    }
    const block = readLineBlock(line, documentMode);
    if (block) {
      add(block);
      continue;
    }
    const item = readListItem(line);
    if (item && (lists.isOpen || item.indent <= 3)) {
      if (buffer.length > 0) flush();
      blocks.push(...lists.add(item));
      continue;
    }
    blocks.push(...lists.close());
    const found = readTable(lines, index, budget);
    if (found) {
      add(found.table);
      index = found.next - 1;
    } else buffer.push(line);
  }
  flush();
  return blocks;
}

/** Removes one line break at each end, which belongs to the adjacent block. */
function paragraph(lines: string): MarkdownBlock[] {
  const text = lines.replace(/^\n/, '').replace(/\n$/, '');
  return /[^\n]/.test(text) ? [{ type: 'text', text }] : [];
}

/** A formula in double dollar signs that occupies whole lines, and the index of its last line. */
function readMathBlock(
  lines: readonly string[],
  index: number,
): { readonly block: MarkdownBlock; readonly last: number } | undefined {
  const first = (lines[index] ?? '').trimStart();
  if (!first.startsWith('$$')) return undefined;
  let last = index;
  let length = first.length;
  let closed = first.includes('$$', 2);
  while (!closed && length <= MAX_MATH_BLOCK && last < lines.length - 1) {
    const line = lines[++last] ?? '';
    length += 1 + line.length;
    closed = line.includes('$$');
  }
  if (!closed || length > MAX_MATH_BLOCK) return undefined;
  const raw = [first, ...lines.slice(index + 1, last + 1)].join('\n');
  const close = raw.indexOf('$$', 2);
  const latex = raw.slice(2, close);
  if (!latex.trim() || raw.slice(close + 2).trim()) return undefined;
  return { block: { type: 'math', latex, raw }, last };
}

/** The heading level if the line is an underline of dashes or equal signs. */
function underlineLevel(line: string): 1 | 2 | undefined {
  const underline = /^ {0,3}(?:(={3,})|-{3,})[ \t]*$/.exec(line);
  return underline ? (underline[1] ? 1 : 2) : undefined;
}

/** Parses a rule, heading or subtext. A carriage return at the end of the line makes it plain text. */
function readLineBlock(line: string, documentMode: boolean): MarkdownBlock | undefined {
  if (/^ {0,3}([-*_])[ \t]*(?:\1[ \t]*){2,}$/.test(line)) return { type: 'rule' };
  const marks = /^(?:(#{1,6})|-#)\s./.exec(line);
  if (!marks || line.endsWith('\r')) return undefined;
  const level = marks[1]?.length;
  if (level === undefined) return { type: 'subtext', text: line.slice(2).trim() };
  return level <= (documentMode ? 6 : 3)
    ? { type: 'heading', level, text: withoutClosingMarks(line.slice(level).trim()) }
    : undefined;
}

function withoutClosingMarks(heading: string): string {
  let end = heading.length;
  while (heading[end - 1] === '#') end--;
  return /\s/.test(heading.charAt(end - 1)) ? heading.slice(0, end).trimEnd() : heading;
}

interface ListItem {
  readonly ordered: boolean;
  readonly number: number;
  readonly indent: number;
  readonly text: string;
}

function readListItem(line: string): ListItem | undefined {
  const mark = /^([ \t]*)(?:(\d{1,9})[.)]|[-*+])(?=\s.)/.exec(line);
  if (!mark || line.endsWith('\r')) return undefined;
  const [{ length }, indentation = '', digits] = mark;
  const indent = indentation.replaceAll('\t', '    ').length;
  return { ordered: digits !== undefined, number: Number(digits ?? 1), indent, text: line.slice(length).trim() };
}

/** The list that is currently being parsed, with its nested lists; outermost first. */
class OpenLists {
  private open: { readonly list: GrowingList; readonly indent: number }[] = [];

  get isOpen(): boolean {
    return this.open.length > 0;
  }

  /** Closes all lists and returns the outermost one, which contains the others. */
  close(): MarkdownBlock[] {
    const outermost = this.open[0];
    this.open = [];
    return outermost ? [outermost.list] : [];
  }

  /** Adds an item at the level of its indentation. Returns the list that this has closed, if any. */
  add(item: ListItem): MarkdownBlock[] {
    const { open } = this;
    while (open.length > 1 && item.indent < (open.at(-1)?.indent ?? 0)) open.pop();
    const innermost = open.at(-1);
    const isNested = innermost && item.indent >= innermost.indent + 2 && open.length < MAX_LIST_DEPTH;
    if (isNested) {
      const { list } = innermost;
      list.children ??= [];
      open.push({ list: (list.children[list.items.length - 1] ??= newList(item)), indent: item.indent });
    }
    const ended = !isNested && open.length === 1 && innermost?.list.ordered !== item.ordered ? this.close() : [];
    if (!this.isOpen) this.open.push({ list: newList(item), indent: item.indent });
    this.open.at(-1)?.list.items.push(item.text);
    return ended;
  }
}

interface GrowingList extends ListBlock {
  readonly items: string[];
  children?: (GrowingList | undefined)[];
}

const newList = ({ ordered, number }: ListItem): GrowingList => ({ type: 'list', ordered, start: number, items: [] });
