// Which entries are drawn. The window hangs on entries and not on places in the list, so that it stays where it is while
// older ones arrive in front of it.
import {
  advanceWindowRows,
  countWindowRows,
  retreatWindowRows,
  STEP_ROWS,
  tailStartIndex,
  type TimelineList,
} from './window-rows.ts';

/** What a window is cut back to, and what one around a jump's target holds. */
const WINDOW_ROWS = 240;
/** A window that would hold more is cut. */
export const MAX_WINDOW_ROWS = 304;
/** Shown above the target of a jump. */
const CONTEXT_ENTRIES = 15;

/** Entry ids. Without a first one the window holds the newest rows; without a last one it reaches the list's end. */
export interface WindowEdges {
  readonly firstId?: string | undefined;
  readonly lastId?: string | undefined;
}

export interface TimelineWindow {
  /** Of the list's entries, from `start` up to `end`. */
  readonly start: number;
  readonly end: number;
  /** The entry at which the window began is gone. */
  readonly isLost: boolean;
}

export function locateWindow(list: TimelineList, { firstId, lastId }: WindowEdges, newestRows: number): TimelineWindow {
  const first = firstId === undefined ? -1 : indexOfEntry(list, firstId);
  const start = first < 0 ? tailStartIndex(list, newestRows) : first;
  return { start, end: locateEnd(list, start, lastId), isLost: firstId !== undefined && first < 0 };
}

/** Where the entry at an edge has gone, the next one inside the window takes its place, and the reader stays. */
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

/** Lets the window begin at `start`. Nothing when no entry stands there. */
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

/** A window with the entry at `index` and what surrounds it. */
export function windowAround(list: TimelineList, index: number): WindowEdges {
  const start = Math.max(0, index - CONTEXT_ENTRIES);
  return { firstId: list.entries[start]?.id, lastId: edgeBefore(list, advanceWindowRows(list, start, WINDOW_ROWS)) };
}

/** The window with the next newer rows. `isCut` says that it had to lose rows at its beginning. */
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

/** None for the list's end, so that the window goes on growing with it. */
const edgeBefore = (list: TimelineList, end: number): string | undefined =>
  end >= list.entries.length ? undefined : list.entries[end - 1]?.id;

/** From the end, where most windows are. */
const indexOfEntry = ({ entries }: TimelineList, id: string): number =>
  entries.findLastIndex((entry) => entry.id === id);
