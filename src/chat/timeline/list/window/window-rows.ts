// The window is measured in grouped rows: a run of quarantined messages counts as one row, because it is folded into
// one.
import type { TimelineEntry } from '../../entries/types.ts';

export interface TimelineList {
  /** All entries that may be shown, oldest first. */
  readonly entries: readonly TimelineEntry[];
  readonly quarantinedIds?: ReadonlySet<string> | undefined;
}

/** How many rows an edge of the window moves at a time. */
export const STEP_ROWS = 16;

/** The number of rows that the entries from `from` up to `to` take. */
export function countWindowRows(list: TimelineList, from: number, to: number): number {
  let rows = 0;
  for (let index = from; index < to; index++) if (index === from || !continuesRun(list, index)) rows++;
  return rows;
}

/** The index after the next `rows` rows. */
export function advanceWindowRows(list: TimelineList, start: number, rows = STEP_ROWS): number {
  let counted = 0;
  for (let index = start; index < list.entries.length; index++) {
    if (index > start && continuesRun(list, index)) continue;
    if (counted === rows) return index;
    counted++;
  }
  return list.entries.length;
}

/** The index at which the `rows` rows before `index` begin. May cut a long run; the next step then adds the rest. */
export function retreatWindowRows(list: TimelineList, index: number, rows = STEP_ROWS): number {
  let counted = 0;
  for (let at = index - 1; at >= 0; at--) {
    if (!continuesRun(list, at + 1)) counted++;
    if (counted >= rows) return at;
  }
  return 0;
}

/** The index at which the last `rows` rows begin. */
export function tailStartIndex(list: TimelineList, rows: number): number {
  let counted = 0;
  for (let at = list.entries.length - 1; at >= 0; at--) {
    if (!continuesRun(list, at + 1)) counted++;
    if (counted > rows) return at + 1;
  }
  return 0;
}

/** Whether the entry is folded into the same row as the previous one. */
const continuesRun = (list: TimelineList, index: number): boolean =>
  isQuarantined(list, index) && isQuarantined(list, index - 1);

function isQuarantined({ entries, quarantinedIds }: TimelineList, index: number): boolean {
  const entry = entries[index];
  return !!quarantinedIds && entry?.type === 'chat' && quarantinedIds.has(entry.message.id);
}
