// Detects repeated texts: by one or two authors, by newcomers, or echoed by many.
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { messageShapeOf } from './flood-shape.ts';
import { type DatedText, mergeNearDuplicates } from './merge-near-duplicates.ts';
import { msAt, type ScreenedRow, type Screening } from './screening.ts';

const MAX_FLOOD_AUTHORS = 2;
const MIN_ECHO_AUTHORS = 3;
/** Single words such as "yes" and "hello" are legitimately repeated. */
const ONE_WORD_FACTOR = 3;

export interface CopyLimits {
  readonly minMessages: number;
  readonly windowMs: number;
  readonly echoMin: number;
  readonly echoWindowMs: number;
}

export function flagCopies(screening: Screening, limits: CopyLimits): void {
  const { minMessages, windowMs, echoMin, echoWindowMs } = limits;
  const flagFlood = (copies: readonly ScreenedRow[], minCopies: number) =>
    flagWindows(screening, copies, windowMs, minCopies, (authors, areNew) => authors <= MAX_FLOOD_AUTHORS || areNew);

  const { short, long } = groupCopies(screening, Math.max(windowMs, echoWindowMs));
  for (const copies of short) {
    const [first] = copies;
    const isOneWord = first !== undefined && messageShapeOf(first).words.length === 1;
    flagFlood(copies, minMessages * (isOneWord ? ONE_WORD_FACTOR : 1));
  }
  for (const copies of long) {
    flagFlood(copies, minMessages);
    flagWindows(screening, copies, echoWindowMs, echoMin, (authors) => authors >= MIN_ECHO_AUTHORS);
  }
}

/** Short texts count as copies if they have the same shape, long ones also if most of their words match. */
function groupCopies({ rows, self }: Screening, windowMs: number) {
  const short = new Map<string, ScreenedRow[]>();
  const longRows: ScreenedRow[] = [];
  const longTexts: DatedText[] = [];
  for (const row of rows) {
    const { shape, words, wordSet } = messageShapeOf(row);
    if (row.author === self || words.length === 0) continue;
    if (wordSet) {
      longRows.push(row);
      longTexts.push({ id: row.rumorId, ms: row.ms, words: wordSet });
    } else {
      appendTo(short, shape, row);
    }
  }
  const long = new Map<number, ScreenedRow[]>();
  const roots = mergeNearDuplicates(longTexts, windowMs);
  for (const [place, row] of longRows.entries()) appendTo(long, roots[place] ?? place, row);
  return { short: short.values(), long: long.values() };
}

/**
 * Flags each time window with enough rows for which `isSuspicious` returns `true`, given the number of authors and
 * whether all of them were first seen in it.
 */
export function flagWindows(
  { firstSeen, flagged }: Screening,
  rows: readonly ScreenedRow[],
  windowMs: number,
  minRows: number,
  isSuspicious: (authors: number, areNew: boolean) => boolean,
): void {
  if (rows.length < minRows) return;
  const seenMs = rows.map(({ author, ms }) => firstSeen.get(author) ?? ms);
  const seenAt = (place: number | undefined) => seenMs[place ?? -1] ?? Infinity;
  const rowsOf = new Map<string, number>();
  // Indexes of rows in ascending order of their author's first appearance. The first one belongs to the longest-known
  // author.
  const veterans: number[] = [];
  let start = 0;
  let flaggedTo = 0;
  for (const [end, { author, ms }] of rows.entries()) {
    rowsOf.set(author, (rowsOf.get(author) ?? 0) + 1);
    while (veterans.length > 0 && seenAt(veterans.at(-1)) >= seenAt(end)) veterans.pop();
    veterans.push(end);
    for (; ms - msAt(rows, start) > windowMs; start++) {
      const leaving = rows[start]?.author ?? '';
      const left = (rowsOf.get(leaving) ?? 1) - 1;
      if (left > 0) rowsOf.set(leaving, left);
      else rowsOf.delete(leaving);
      if (veterans[0] === start) veterans.shift();
    }
    if (end - start + 1 < minRows) continue;
    if (!isSuspicious(rowsOf.size, seenAt(veterans[0]) >= msAt(rows, start))) continue;
    for (const row of rows.slice(Math.max(start, flaggedTo), end + 1)) flagged.add(row);
    flaggedTo = end + 1;
  }
}
