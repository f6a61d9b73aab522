// Which messages of a channel stand in the band of a dialog, and where dialogs overlap.
import { isSameLocalDay } from '#src/chat/timeline/list/window/continuation.ts';
import { DIALOG_COLORS } from '../dialog-entries.ts';
import type { FoldedDialog } from '../fold-dialogs.ts';
import { colorOfDialogId } from './dialog-colors.ts';

/** A message in its place. */
export interface BandRow {
  /** The channel where it was written, and its id. */
  readonly key: string;
  readonly id: string;
  /** Unix seconds. */
  readonly at: number;
}

/** Whether the message belongs to the dialog, or only stands between messages of it. */
export type LaneMark = 'part' | 'between' | 'outside';

export interface BandLane {
  readonly mark: LaneMark;
  readonly color: number;
}

export interface Band {
  readonly dialogId: string;
  /** Of all dialogs that hold the message. */
  readonly title: string;
  readonly count: number;
  readonly color: number;
  readonly position: 'start' | 'middle' | 'end' | 'single';
  /** `resume` after an interruption. */
  readonly header: 'full' | 'resume' | 'none';
  /** The dialog begins before the oldest loaded message. */
  readonly startsAbove: boolean;
}

export interface BandPlace {
  /** Missing for a message that only stands between those of dialogs, or after them. */
  readonly band?: Band;
  readonly lanes: readonly BandLane[];
  /** The band above ends, or another one begins. */
  readonly isBreak: boolean;
}

export interface BandOptions {
  /** The first unread message. */
  readonly dividerId?: string | undefined;
  readonly hasOlder?: boolean;
}

const MAX_LANES = 3;
/** A band goes on after so few other messages, if they took no longer than this. */
const RESUME_ROWS = 2;
const RESUME_SECS = 1_800;

/** By message id; without those that have nothing to do with any dialog. `dialogsOf` gives each dialog once. */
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
        title: [dialog, ...list.filter((other) => other !== dialog)].map(({ title }) => title).join(' · '),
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

const oldestOf = (list: readonly FoldedDialog[]): FoldedDialog | undefined =>
  list.toSorted((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1))[0];

function isResumed(rows: readonly BandRow[], index: number, last: number | undefined): boolean {
  const [row, before] = [rows[index], last === undefined ? undefined : rows[last]];
  if (last === undefined || !row || !before) return false;
  return index - last - 1 <= RESUME_ROWS && row.at - before.at <= RESUME_SECS && isSameLocalDay(before.at, row.at);
}

/** Up to eight dialogs on a screen have colours of their own. */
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
  /** Rows, both included. */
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

/** Dialogs that run side by side. Of many, those that go on longest. */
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
