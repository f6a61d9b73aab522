// Assigns a channel's messages to the coloured bands of dialogs, and finds out where dialogs overlap.
import { isSameLocalDay } from '#src/chat/timeline/list/window/continuation.ts';
import { DIALOG_COLORS } from '../dialog-entries.ts';
import type { FoldedDialog } from '../fold-dialogs.ts';
import { colorOfDialogId } from './dialog-colors.ts';

export interface BandRow {
  /** The channel where the message was written, and its id. */
  readonly key: string;
  readonly id: string;
  /** Unix seconds. */
  readonly at: number;
}

/** Whether the message is part of the dialog, or only lies between two of its messages. */
export type LaneMark = 'part' | 'between' | 'outside';

export interface BandLane {
  readonly mark: LaneMark;
  readonly color: number;
}

export interface Band {
  readonly dialogId: string;
  /** The titles of the dialogs that include the message. If there are many, only of some. */
  readonly title: string;
  readonly count: number;
  readonly color: number;
  readonly position: 'start' | 'middle' | 'end' | 'single';
  /** `resume`: a short header, after an interruption. */
  readonly header: 'full' | 'resume' | 'none';
  /** Whether the dialog begins before the oldest loaded message. */
  readonly startsAbove: boolean;
}

export interface BandPlace {
  /** Missing for messages that lie between or after those of a dialog. */
  readonly band?: Band;
  readonly lanes: readonly BandLane[];
  /** Whether a band ends above this message, or another one begins with it. */
  readonly isBreak: boolean;
}

export interface BandOptions {
  /** The first unread message. */
  readonly dividerId?: string | undefined;
  readonly hasOlder?: boolean;
}

const MAX_LANES = 3;
const MAX_TITLES = 8;
/** A dialog continues with a short header after at most this many other messages and this much time. */
const RESUME_ROWS = 2;
const RESUME_SECS = 1_800;

/**
 * Keyed by message id, without messages that no dialog affects. `dialogsOf` must return the same object for a dialog
 * each time.
 */
export function assignDialogBands(
  rows: readonly BandRow[],
  dialogsOf: (key: string) => readonly FoldedDialog[],
  { dividerId, hasOlder = false }: BandOptions = {},
): ReadonlyMap<string, BandPlace> {
  const lists = rows.map(({ key }) => dialogsOf(key));
  const places = new Map<string, BandPlace>();
  if (lists.every((list) => list.length === 0)) return places;
  const colors = colorsOf(lists);
  const lanes = lanesOf(spansOf(lists));
  const lastAt = new Map<string, number>();
  let before: FoldedDialog | undefined;

  for (const [index, row] of rows.entries()) {
    const list = lists[index]!;
    const dialog = before && list.includes(before) ? before : oldestOf(list);
    const previous = rows[index - 1];
    const isSameDay = previous !== undefined && isSameLocalDay(previous.at, row.at);
    const isBreak = index > 0 && dialog !== before;
    const marks = lanes.map((span): BandLane => {
      const isInside = index >= span.first && index <= span.last;
      const mark = list.includes(span.dialog) ? 'part' : isInside ? 'between' : 'outside';
      return { mark, color: colors.get(span.dialog) ?? 0 };
    });
    const place = { lanes: marks.some(({ mark }) => mark !== 'outside') ? marks : NO_LANES, isBreak };
    if (dialog) {
      const last = lastAt.get(dialog.id);
      const header =
        dialog === before && isSameDay
          ? row.id === dividerId
            ? 'resume'
            : 'none'
          : isResumed(rows, index, last)
            ? 'resume'
            : 'full';
      lastAt.set(dialog.id, index);
      const band: Band = {
        dialogId: dialog.id,
        title: titleOf(dialog, list),
        count: dialog.messages.length + dialog.anchors.length,
        color: colors.get(dialog) ?? 0,
        position: 'single',
        header,
        startsAbove:
          header === 'full' &&
          index === 0 &&
          hasOlder &&
          dialog.messages.some(({ at }) => at !== undefined && at < row.at),
      };
      places.set(row.id, { ...place, band });
    } else if (place.lanes.length > 0 || isBreak) {
      places.set(row.id, place);
    }
    before = dialog;
  }
  return withPositions(rows, places);
}

const NO_LANES: readonly BandLane[] = [];

function titleOf(dialog: FoldedDialog, list: readonly FoldedDialog[]): string {
  const others = list.slice(0, MAX_TITLES).filter((other) => other !== dialog);
  return [dialog, ...others]
    .slice(0, MAX_TITLES)
    .map(({ title }) => title)
    .join(' · ');
}

const oldestOf = (list: readonly FoldedDialog[]): FoldedDialog | undefined =>
  list.toSorted((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1))[0];

function isResumed(rows: readonly BandRow[], index: number, last: number | undefined): boolean {
  const [row, before] = [rows[index], last === undefined ? undefined : rows[last]];
  if (last === undefined || !row || !before) return false;
  return index - last - 1 <= RESUME_ROWS && row.at - before.at <= RESUME_SECS && isSameLocalDay(before.at, row.at);
}

/** Gives up to eight dialogs different colours. */
function colorsOf(lists: readonly (readonly FoldedDialog[])[]): ReadonlyMap<FoldedDialog, number> {
  const colors = new Map<FoldedDialog, number>();
  const taken = new Set<number>();
  for (const dialog of lists.flat()) {
    if (colors.has(dialog)) continue;
    let color = dialog.color ?? colorOfDialogId(dialog.id);
    for (let step = 0; taken.has(color) && step < DIALOG_COLORS; step++) color = (color + 1) % DIALOG_COLORS;
    colors.set(dialog, color);
    taken.add(color);
  }
  return colors;
}

interface Span {
  readonly dialog: FoldedDialog;
  /** The indexes of the first and last row, inclusive. */
  readonly first: number;
  readonly last: number;
}

function spansOf(lists: readonly (readonly FoldedDialog[])[]): Span[] {
  const spans = new Map<FoldedDialog, Span>();
  for (const [index, list] of lists.entries()) {
    for (const dialog of list) {
      spans.set(dialog, { dialog, first: spans.get(dialog)?.first ?? index, last: index });
    }
  }
  return [...spans.values()];
}

/** Dialogs that overlap. If there are too many, those that end last. */
const lanesOf = (spans: readonly Span[]): Span[] =>
  spans
    .filter((one) => spans.some((other) => other !== one && other.first <= one.last && one.first <= other.last))
    .sort((a, b) => b.last - a.last)
    .slice(0, MAX_LANES)
    .sort((a, b) => a.first - b.first);

function withPositions(rows: readonly BandRow[], places: Map<string, BandPlace>): ReadonlyMap<string, BandPlace> {
  for (const [index, { id }] of rows.entries()) {
    const place = places.get(id);
    if (!place?.band) continue;
    const next = places.get(rows[index + 1]?.id ?? '')?.band;
    const goesOn = next?.dialogId === place.band.dialogId && next.header === 'none';
    const isFirst = place.band.header !== 'none';
    const position = isFirst ? (goesOn ? 'start' : 'single') : goesOn ? 'middle' : 'end';
    places.set(id, { ...place, band: { ...place.band, position } });
  }
  return places;
}
