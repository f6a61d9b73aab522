// From the entries of the window to the rows that are drawn: messages in groups, dividers, runs folded behind a notice.
import type { TimelineEntry, TimelineRenderItem } from '../../entries/types.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { isContinuation, isSameLocalDay } from './continuation.ts';
import type { TimelineWindow } from './timeline-window.ts';
import type { TimelineList } from './window-rows.ts';

/** Shorter runs of similar messages stay open. */
const MIN_FLOOD = 3;

export interface TimelineMarks extends Pick<
  TimelineTransport,
  'doubtfulIds' | 'gapEndSecs' | 'pausedIds' | 'ruledIds' | 'rotationDividerIds'
> {
  /** The first unread message, or the id of another entry. */
  readonly newDividerId?: string | undefined;
  /** The entry that began the list when it was last drawn from its beginning. */
  readonly headId?: string | undefined;
}

export interface RenderItems {
  readonly items: readonly TimelineRenderItem[];
  /** By the id of each folded message, the key of the row that hides it. */
  readonly floodKeys: ReadonlyMap<string, string>;
}

export function buildRenderItems(
  list: TimelineList,
  { start, end }: Pick<TimelineWindow, 'start' | 'end'>,
  marks: TimelineMarks,
): RenderItems {
  const { entries } = list;
  const items: TimelineRenderItem[] = [];
  const floodKeys = new Map<string, string>();

  for (let index = start; index < end; index++) {
    const entry = entries[index];
    if (!entry) break;
    // Also when it lies outside the window, so that a row looks the same wherever the window begins.
    const previous = entries[index - 1];
    const startsDay = previous !== undefined && !isSameLocalDay(previous.createdAt, entry.createdAt);
    const endsGap = previous !== undefined && isGapBetween(previous.createdAt, entry.createdAt, marks);
    // The first unread entry gets a row of its own, or its divider would have no place.
    const isUnread = marks.newDividerId !== undefined && unreadIdOf(entry) === marks.newDividerId;
    const run = foldableRun(list, index, end, marks);

    if (startsDay) items.push({ type: 'date', key: `date-${rowKeyOf(entry)}`, ts: entry.createdAt });
    if (endsGap) items.push({ type: 'gap', key: 'gap' });
    if (run.length >= (isHeldBack(run[0], marks) ? 1 : MIN_FLOOD)) {
      const first = entries[index === start ? foldStart(list, index, marks) : index];
      const flood = floodItem(run, first, marks);
      items.push(flood);
      for (const { id } of run) floodKeys.set(id, flood.key);
      index += run.length - 1;
      continue;
    }
    const isRotation = entry.type === 'chat' && !!marks.rotationDividerIds?.has(entry.message.id);
    if (isRotation) items.push({ type: 'rotation', key: `rotation-${rowKeyOf(entry)}` });
    if (isUnread) items.push({ type: 'unread', key: 'unread-divider' });
    if (entry.type === 'chat') {
      // Its name stays until what has arrived above it is drawn as well.
      const isHead = index === start && entry.id === marks.headId;
      const followsOn =
        !isHead &&
        previous?.type === 'chat' &&
        !floodKeys.has(previous.message.id) &&
        !endsGap &&
        !isRotation &&
        !isUnread;
      const continuation =
        followsOn &&
        isContinuation(
          { pubkey: previous.message.pubkey, time: previous.createdAt },
          { pubkey: entry.message.pubkey, time: entry.createdAt },
        );
      items.push({ type: 'message', key: rowKeyOf(entry), msg: entry.message, continuation });
    } else {
      items.push({ type: 'entry', key: entry.id, entry });
    }
  }
  return { items, floodKeys };
}

/** What a row is known by while an unsent message changes its id. */
const rowKeyOf = (entry: TimelineEntry): string =>
  entry.type === 'chat' ? (entry.message.renderKey ?? entry.message.id) : entry.id;

/** What `newDividerId` names it by. */
export const unreadIdOf = (entry: TimelineEntry): string => (entry.type === 'chat' ? entry.message.id : entry.id);

const isGapBetween = (aboveSecs: number, secs: number, { gapEndSecs = -Infinity }: TimelineMarks): boolean =>
  aboveSecs < gapEndSecs && secs >= gapEndSecs;

/** The messages from `index` on that one notice can stand for: of one day, and all held back or all merely similar. */
function foldableRun(list: TimelineList, index: number, end: number, marks: TimelineMarks): readonly TimelineMessage[] {
  const run: TimelineMessage[] = [];
  for (let at = index; at < end; at++) {
    const message = foldableAt(list, at, marks);
    if (!message || (at > index && !continuesFold(list, at, marks))) break;
    run.push(message);
  }
  return run;
}

/** Where the fold begins, also above the window: it stays the same one wherever that begins. */
function foldStart(list: TimelineList, index: number, marks: TimelineMarks): number {
  let start = index;
  while (continuesFold(list, start, marks)) start--;
  return start;
}

function continuesFold(list: TimelineList, index: number, marks: TimelineMarks): boolean {
  const [before, message] = [foldableAt(list, index - 1, marks), foldableAt(list, index, marks)];
  if (!before || !message || isHeldBack(before, marks) !== isHeldBack(message, marks)) return false;
  return (
    isSameLocalDay(before.created_at, message.created_at) && !isGapBetween(before.created_at, message.created_at, marks)
  );
}

function foldableAt(
  { entries, quarantinedIds }: TimelineList,
  index: number,
  marks: TimelineMarks,
): TimelineMessage | undefined {
  const entry = entries[index];
  if (entry?.type !== 'chat' || !quarantinedIds?.has(entry.message.id)) return undefined;
  const { message } = entry;
  // What the reader looks for must not hide in a fold.
  return message.id === marks.newDividerId || marks.rotationDividerIds?.has(message.id) ? undefined : message;
}

/** Posted while its author was not allowed to; one such message folds already. */
const isHeldBack = (message: TimelineMessage | undefined, { pausedIds, ruledIds }: TimelineMarks): boolean =>
  !!message && (!!pausedIds?.has(message.id) || !!ruledIds?.has(message.id));

function floodItem(
  msgs: readonly TimelineMessage[],
  start: TimelineEntry | undefined,
  marks: TimelineMarks,
): TimelineRenderItem & { type: 'flood' } {
  const [first] = msgs;
  const areAll = (ids: ReadonlySet<string> | undefined) => msgs.every(({ id }) => ids?.has(id));
  const heldReason = areAll(marks.pausedIds) ? 'paused' : areAll(marks.doubtfulIds) ? 'doubtful' : 'ruled';
  return {
    type: 'flood',
    key: `flood-${start && rowKeyOf(start)}`,
    msgs,
    authors: new Set(msgs.map(({ pubkey }) => pubkey)).size,
    reason: isHeldBack(first, marks) ? heldReason : 'flood',
  };
}
