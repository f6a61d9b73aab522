// The input shared by all spam detectors, and sliding windows over it.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';

export type ScreenedRow = Pick<PlainRumor, 'rumorId' | 'author' | 'kind' | 'content' | 'tags' | 'ms'>;

export interface Screening {
  /** Sorted by time. */
  readonly rows: readonly ScreenedRow[];
  readonly self?: Pubkey;
  /** When each author was first seen, in milliseconds; 0 for long-standing ones. */
  readonly firstSeen: ReadonlyMap<Pubkey, number>;
  readonly flagged: Set<ScreenedRow>;
}

/** For each row, calls `visit` with the indexes of the longest run that ends with it and fits into the window. */
export function slideWindow(
  rows: readonly ScreenedRow[],
  windowMs: number,
  visit: (start: number, end: number) => void,
): void {
  let start = 0;
  rows.forEach(({ ms }, end) => {
    while (ms - msAt(rows, start) > windowMs) start++;
    visit(start, end);
  });
}

export const msAt = (rows: readonly ScreenedRow[], index: number): number => rows[index]?.ms ?? Infinity;

/** The first index with a time of at least `ms`. */
export function lowerBoundByMs(rows: readonly ScreenedRow[], ms: number): number {
  let low = 0;
  for (let high = rows.length; low < high;) {
    const middle = (low + high) >>> 1;
    if (msAt(rows, middle) < ms) low = middle + 1;
    else high = middle;
  }
  return low;
}

export function groupByAuthor(rows: readonly ScreenedRow[]): Map<Pubkey, ScreenedRow[]> {
  const byAuthor = new Map<Pubkey, ScreenedRow[]>();
  for (const row of rows) appendTo(byAuthor, row.author, row);
  return byAuthor;
}
