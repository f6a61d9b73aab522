// From the entries of the window to the rows that are drawn: messages in groups, dividers, runs folded behind a notice.
import type {
  TimelineEntry,
  TimelineMessage,
  TimelineRenderItem,
  TimelineTransport,
} from '#src/chat/timeline/fold/types.ts';
import { isContinuation, isSameLocalDay } from './continuation.ts';
import { areRelatedGitEntries, relatedGitEntries } from './related-git-entries.ts';
import type { TimelineWindow } from './timeline-window.ts';
import type { TimelineList } from './window-rows.ts';

/** Shorter runs of similar messages stay open. */
const MIN_FLOOD = 3;

export interface TimelineMarks extends Pick<TimelineTransport, 'pausedIds' | 'ruledIds' | 'rotationDividerIds'> {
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
    // The first unread entry gets a row of its own, or its divider would have no place.
    const isUnread = marks.newDividerId !== undefined && unreadIdOf(entry) === marks.newDividerId;
    const run = foldableRun(list, index, end, marks);
    const isDrawnAbove = index > start && !startsDay && !isUnread && previous && areRelatedGitEntries(previous, entry);
    if (isDrawnAbove) continue;

    if (startsDay) items.push({ type: 'date', key: `date-${rowKeyOf(entry)}`, ts: entry.createdAt });
    if (run.length >= (isHeldBack(run[0], marks) ? 1 : MIN_FLOOD)) {
      const flood = floodItem(run, marks);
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
        !isHead && previous?.type === 'chat' && !floodKeys.has(previous.message.id) && !isRotation && !isUnread;
      const continuation =
        followsOn &&
        isContinuation(
          { pubkey: previous.message.pubkey, time: previous.createdAt },
          { pubkey: entry.message.pubkey, time: entry.createdAt },
        );
      items.push({ type: 'message', key: rowKeyOf(entry), msg: entry.message, continuation });
    } else {
      const related = relatedGitEntries(entries, index, marks.newDividerId);
      items.push({ type: 'entry', key: entry.id, entry, ...(related && { related }) });
    }
  }
  return { items, floodKeys };
}

/** What a row is known by while an unsent message changes its id. */
const rowKeyOf = (entry: TimelineEntry): string =>
  entry.type === 'chat' ? (entry.message.renderKey ?? entry.message.id) : entry.id;

/** What `newDividerId` names it by. */
export const unreadIdOf = (entry: TimelineEntry): string => (entry.type === 'chat' ? entry.message.id : entry.id);

/** The messages from `index` on that one notice can stand for: of one day, and all held back or all merely similar. */
function foldableRun(
  { entries, quarantinedIds }: TimelineList,
  index: number,
  end: number,
  marks: TimelineMarks,
): readonly TimelineMessage[] {
  const run: TimelineMessage[] = [];
  for (let at = index; quarantinedIds && at < end; at++) {
    const entry = entries[at];
    const before = entries[at - 1];
    if (entry?.type !== 'chat' || !quarantinedIds.has(entry.message.id)) break;
    const { message } = entry;
    // What the reader looks for must not hide in a fold.
    if (message.id === marks.newDividerId || marks.rotationDividerIds?.has(message.id)) break;
    const isSameFold =
      isHeldBack(run[0] ?? message, marks) === isHeldBack(message, marks) &&
      (run.length === 0 || (before && isSameLocalDay(before.createdAt, entry.createdAt)));
    if (!isSameFold) break;
    run.push(message);
  }
  return run;
}

/** Posted while its author was not allowed to; one such message folds already. */
const isHeldBack = (message: TimelineMessage | undefined, { pausedIds, ruledIds }: TimelineMarks): boolean =>
  !!message && (!!pausedIds?.has(message.id) || !!ruledIds?.has(message.id));

function floodItem(msgs: readonly TimelineMessage[], marks: TimelineMarks): TimelineRenderItem & { type: 'flood' } {
  const [first] = msgs;
  const heldReason = msgs.every(({ id }) => marks.pausedIds?.has(id)) ? 'paused' : 'ruled';
  return {
    type: 'flood',
    key: `flood-${first?.renderKey ?? first?.id}`,
    msgs,
    authors: new Set(msgs.map(({ pubkey }) => pubkey)).size,
    reason: isHeldBack(first, marks) ? heldReason : 'flood',
  };
}
