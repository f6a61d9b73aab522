// Determines which entries are rendered. The window is bound to entry ids, not to indices, so that it stays in place
// when older entries arrive above.
import {
  advanceWindowRows,
  countWindowRows,
  retreatWindowRows,
  STEP_ROWS,
  tailStartIndex,
  type TimelineList,
} from './window-rows.ts';

/** The size of a window after it has been cut, and of one around the target of a jump. */
const WINDOW_ROWS = 240;
/** A window with more rows is cut. */
export const MAX_WINDOW_ROWS = 304;
/** The number of entries above the target of a jump. */
const CONTEXT_ENTRIES = 15;

/**
 * Entry ids. Without `firstId` the window holds the newest rows; without `lastId` it extends to the end of the list.
 */
export interface WindowEdges {
  readonly firstId?: string | undefined;
  readonly lastId?: string | undefined;
}

export interface TimelineWindow {
  /** Indices into the list's entries; `end` is exclusive. */
  readonly start: number;
  readonly end: number;
  /** The first entry of the window no longer exists. */
  readonly isLost: boolean;
}

export function locateWindow(list: TimelineList, { firstId, lastId }: WindowEdges, newestRows: number): TimelineWindow {
  const first = firstId === undefined ? -1 : indexOfEntry(list, firstId);
  const start = first < 0 ? tailStartIndex(list, newestRows) : first;
  return { start, end: locateEnd(list, start, lastId), isLost: firstId !== undefined && first < 0 };
}

/**
 * If the entry at an edge has been removed, the next one inside the window becomes the edge, so that the reader's
 * position is preserved.
 */
export function survivingEdges(edges: WindowEdges, before: TimelineList, now: TimelineList): WindowEdges {
  const firstId = survivorOf(edges.firstId, before, now, 1);
  const lastId = survivorOf(edges.lastId, before, now, -1);
  return firstId === edges.firstId && lastId === edges.lastId ? edges : { firstId, lastId };
}

function survivorOf(id: string | undefined, before: TimelineList, now: TimelineList, step: 1 | -1): string | undefined {
  if (id === undefined || before === now || indexOfEntry(now, id) >= 0) return id;
  const left = new Set(now.entries.map((entry) => entry.id));
  for (let at = indexOfEntry(before, id), entry = before.entries[at]; entry; entry = before.entries[(at += step)]) {
    if (left.has(entry.id)) return entry.id;
  }
  return id;
}

function locateEnd(list: TimelineList, start: number, lastId: string | undefined): number {
  if (lastId === undefined) return list.entries.length;
  const last = indexOfEntry(list, lastId);
  return last < start ? advanceWindowRows(list, start, WINDOW_ROWS) : last + 1;
}

/** The edges of a window that begins at `start`; `undefined` if there is no such entry. */
export function beginWindowAt(
  list: TimelineList,
  start: number,
  current: { readonly end: number; readonly edges: WindowEdges; readonly mayCutEnd: boolean },
): WindowEdges | undefined {
  const firstId = list.entries[start]?.id;
  if (firstId === undefined) return undefined;
  const isTooLong = current.mayCutEnd && countWindowRows(list, start, current.end) > MAX_WINDOW_ROWS;
  const lastId = isTooLong ? edgeBefore(list, advanceWindowRows(list, start, WINDOW_ROWS)) : current.edges.lastId;
  return { firstId, lastId };
}

/** A window around the entry at `index`. */
export function windowAround(list: TimelineList, index: number): WindowEdges {
  const start = Math.max(0, index - CONTEXT_ENTRIES);
  return { firstId: list.entries[start]?.id, lastId: edgeBefore(list, advanceWindowRows(list, start, WINDOW_ROWS)) };
}

/** Adds the next newer rows to the window. `isCut` is true if rows at its beginning were removed in return. */
export function extendWindow(
  list: TimelineList,
  { start, end }: TimelineWindow,
  { firstId }: WindowEdges,
): { readonly edges: WindowEdges; readonly isCut: boolean } {
  const nextEnd = advanceWindowRows(list, end, STEP_ROWS);
  const lastId = edgeBefore(list, nextEnd);
  if (countWindowRows(list, start, nextEnd) <= MAX_WINDOW_ROWS) return { edges: { firstId, lastId }, isCut: false };
  const cut = retreatWindowRows(list, nextEnd, WINDOW_ROWS);
  return { edges: { firstId: list.entries[cut]?.id, lastId }, isCut: true };
}

/** `undefined` at the end of the list, so that the window keeps growing with it. */
const edgeBefore = (list: TimelineList, end: number): string | undefined =>
  end >= list.entries.length ? undefined : list.entries[end - 1]?.id;

/** Searches from the end, where most windows are. */
const indexOfEntry = ({ entries }: TimelineList, id: string): number =>
  entries.findLastIndex((entry) => entry.id === id);
