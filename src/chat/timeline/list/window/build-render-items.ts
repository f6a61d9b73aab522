// Turns the entries of the window into the rows that are rendered: grouped messages, dividers, and runs that are folded
// behind a notice.
import type { TimelineEntry, TimelineRenderItem } from '../../entries/types.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { isContinuation, isSameLocalDay } from './continuation.ts';
import type { TimelineWindow } from './timeline-window.ts';
import type { TimelineList } from './window-rows.ts';

/** Shorter runs of similar messages aren't folded. */
const MIN_FLOOD = 3;

export interface TimelineMarks extends Pick<
  TimelineTransport,
  'doubtfulIds' | 'gapEndSecs' | 'pausedIds' | 'ruledIds' | 'rotationDividerIds'
> {
  /** The id of the first unread message or entry. */
  readonly newDividerId?: string | undefined;
  /** The first entry of the list when it was last rendered from its beginning. */
  readonly headId?: string | undefined;
}

export interface RenderItems {
  readonly items: readonly TimelineRenderItem[];
  /** Maps each folded message's id to the key of the row that hides it. */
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
    // May lie outside the window, so that a row looks the same wherever the window begins.
    const previous = entries[index - 1];
    const startsDay = previous !== undefined && !isSameLocalDay(previous.createdAt, entry.createdAt);
    const endsGap = previous !== undefined && isGapBetween(previous.createdAt, entry.createdAt, marks);
    const isUnread = marks.newDividerId !== undefined && unreadIdOf(entry) === marks.newDividerId;
    const run = foldableRun(list, index, end, marks);

    if (startsDay) items.push({ type: 'date', key: `date-${rowKeyOf(entry)}`, ts: entry.createdAt });
    if (endsGap) items.push({ type: 'gap', key: 'gap' });
    if (run.length >= (isHeldBack(run[0], marks) ? 1 : MIN_FLOOD)) {
      const first = entries[index === start ? foldStart(list, index, marks) : index];
      const flood = floodItem(run, first, marks);
      if (isUnread) items.push({ type: 'unread', key: 'unread-divider' });
      items.push(flood);
      for (const { id } of run) floodKeys.set(id, flood.key);
      index += run.length - 1;
      continue;
    }
    const isRotation = entry.type === 'chat' && !!marks.rotationDividerIds?.has(entry.message.id);
    if (isRotation) items.push({ type: 'rotation', key: `rotation-${rowKeyOf(entry)}` });
    if (isUnread) items.push({ type: 'unread', key: 'unread-divider' });
    if (entry.type === 'chat') {
      // Keep its author's name until the messages that have arrived above it are rendered as well.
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

/** Stays the same while an unsent message changes its id. */
const rowKeyOf = (entry: TimelineEntry): string =>
  entry.type === 'chat' ? (entry.message.renderKey ?? entry.message.id) : entry.id;

/** The id by which `newDividerId` refers to the entry. */
export const unreadIdOf = (entry: TimelineEntry): string => (entry.type === 'chat' ? entry.message.id : entry.id);

const isGapBetween = (aboveSecs: number, secs: number, { gapEndSecs = -Infinity }: TimelineMarks): boolean =>
  aboveSecs < gapEndSecs && secs >= gapEndSecs;

/**
 * The messages from `index` on that one notice can represent: all from the same day, and either all held back or all
 * merely similar.
 */
function foldableRun(list: TimelineList, index: number, end: number, marks: TimelineMarks): readonly TimelineMessage[] {
  const run: TimelineMessage[] = [];
  for (let at = index; at < end; at++) {
    const message = foldableAt(list, at, marks);
    if (!message || (at > index && !continuesFold(list, at, marks))) break;
    run.push(message);
  }
  return run;
}

/** The index at which the fold begins, even above the window, so that its key doesn't depend on the window. */
function foldStart(list: TimelineList, index: number, marks: TimelineMarks): number {
  let start = index;
  while (continuesFold(list, start, marks)) start--;
  return start;
}

function continuesFold(list: TimelineList, index: number, marks: TimelineMarks): boolean {
  const [before, message] = [foldableAt(list, index - 1, marks), foldableAt(list, index, marks)];
  if (!before || !message || isHeldBack(before, marks) !== isHeldBack(message, marks)) return false;
  if (message.id === marks.newDividerId) return false;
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
  // Messages that the reader looks for must not be folded, unless the community holds them back.
  const isWanted = message.id === marks.newDividerId && !isHeldBack(message, marks);
  return isWanted || marks.rotationDividerIds?.has(message.id) ? undefined : message;
}

/** The message was posted while its author wasn't allowed to. A single such message is folded, too. */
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
