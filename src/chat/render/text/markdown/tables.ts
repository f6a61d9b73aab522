import type { ColumnAlign } from '../types.ts';
import type { TableBlock } from './types.ts';

const MAX_COLUMNS = 32;

/** The number of table cells that a message may still contain. */
export interface CellBudget {
  cells: number;
}

/** The table that starts at a line, and the index of the next line after it. */
export function readTable(
  lines: readonly string[],
  index: number,
  budget: CellBudget,
): { readonly table: TableBlock; readonly next: number } | undefined {
  if (budget.cells === 0) return undefined;
  const head = parseTableHeader(lines[index] ?? '', lines[index + 1] ?? '');
  const columns = head?.header.length ?? 0;
  if (!head || budget.cells < columns) return undefined;
  budget.cells -= columns;
  const rows: string[][] = [];
  let next = index + 2;
  for (; next < lines.length && budget.cells >= columns; next++) {
    const cells = splitTableRow(lines[next] ?? '');
    if (cells.length === 0) break;
    budget.cells -= columns;
    rows.push(Array.from(head.header, (_, column) => cells[column] ?? ''));
  }
  return { table: { type: 'table', ...head, rows }, next };
}

/** Parses the header row and the delimiter row below it. */
function parseTableHeader(
  names: string,
  dashes: string,
): { readonly header: string[]; readonly align: ColumnAlign[] } | undefined {
  if (!names.includes('|') || !dashes.includes('|') || !dashes.includes('-') || !/^[ \t:|-]+$/.test(dashes))
    return undefined;
  const columns = splitTableRow(dashes);
  if (columns.length > MAX_COLUMNS || !columns.every((cell) => /^:?-+:?$/.test(cell))) return undefined;
  const header = splitTableRow(names);
  return header.length === columns.length ? { header, align: columns.map(alignOf) } : undefined;
}

/** The cells of a row. Pipes in inline code don't separate cells; without a separator there are no cells. */
function splitTableRow(line: string): string[] {
  const cells: string[] = [];
  const lastRun = lastBacktickRuns(line);
  let cell = '';
  let openRun = 0;
  for (const { 0: piece, index } of line.matchAll(/\\\||`+|\||[^\\`|]+|\\/g)) {
    if (piece === '\\|') cell += '|';
    else if (piece === '|' && openRun === 0) {
      cells.push(cell);
      cell = '';
    } else {
      if (piece.startsWith('`')) {
        if (openRun === piece.length) openRun = 0;
        else if (openRun === 0 && (lastRun.get(piece.length) ?? 0) > index) openRun = piece.length;
      }
      cell += piece;
    }
  }
  if (cells.length === 0) return [];
  cells.push(cell);
  if (line.trimStart().startsWith('|')) cells.shift();
  if (cells.length > 1 && !cells.at(-1)?.trim() && line.trimEnd().endsWith('|')) cells.pop();
  return cells.map((text) => text.trim());
}

/** The last position of backtick runs by length: a run only opens code if another one of the same length follows. */
function lastBacktickRuns(line: string): ReadonlyMap<number, number> {
  return new Map(Array.from(line.matchAll(/`+/g), ({ 0: run, index }) => [run.length, index]));
}

function alignOf(dashes: string): ColumnAlign {
  const [left, right] = [dashes.startsWith(':'), dashes.endsWith(':')];
  if (left && right) return 'center';
  if (right) return 'right';
  return left ? 'left' : undefined;
}
