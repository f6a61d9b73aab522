// What all detectors look at, and the windows that they slide over it.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';

export type ScreenedRow = Pick<PlainRumor, 'rumorId' | 'author' | 'kind' | 'content' | 'tags' | 'ms'>;

export interface Screening {
  /** By time. */
  readonly rows: readonly ScreenedRow[];
  readonly self?: Pubkey;
  /** When the authors came, in milliseconds; 0 for those who have been here long. */
  readonly firstSeen: ReadonlyMap<Pubkey, number>;
  readonly flagged: Set<ScreenedRow>;
}

/** For each row the longest run that ends with it and lies within the time, as the places of its first and last row. */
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

/** The first place whose time is not below `ms`. */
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
