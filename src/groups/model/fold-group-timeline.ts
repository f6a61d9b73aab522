// A relay group's stored events as its timeline: edits and deletions applied, thread replies under their roots.
import { VELK_EDIT_KIND } from '#src/core/nostr/velk-kinds.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { lastPairMemo } from '#src/chat/timeline/fold/last-pair-memo.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { isBroadcastReply, lastTargetId, parseNip10Reply } from '#src/chat/timeline/fold/thread-tags.ts';
import { compareByTime } from './compare-by-time.ts';
import { findDeletions } from './deleted-events.ts';

export interface GroupTimelineFold {
  /** The messages that the channel shows, oldest first. */
  readonly timeline: readonly TimelineMessage[];
  /** Oldest first. A reply that is also shown in the channel is in both. */
  readonly repliesByRoot: ReadonlyMap<string, readonly TimelineMessage[]>;
  readonly deletedIds: ReadonlySet<string>;
}

export function foldGroupTimeline(
  events: readonly TimelineMessage[],
  messageKinds: readonly number[],
): GroupTimelineFold {
  const deletedIds = new Set(events.filter(findDeletions(events)).map(({ id }) => id));
  const standing = events.filter(({ id }) => !deletedIds.has(id));
  const messages = new Map(
    standing.filter(({ kind }) => messageKinds.includes(kind)).map((event) => [event.id, event]),
  );
  const edits = newestEdits(standing, messages);

  const timeline: TimelineMessage[] = [];
  const repliesByRoot = new Map<string, TimelineMessage[]>();
  for (const message of [...messages.values()].sort(compareByTime)) {
    const edit = edits.get(message.id);
    const shown = edit ? editedMessage(message, edit) : message;
    const { rootId } = parseNip10Reply(shown.tags);
    if (!rootId || isBroadcastReply(shown.tags)) timeline.push(shown);
    if (rootId) appendTo(repliesByRoot, rootId, shown);
  }
  return { timeline, repliesByRoot, deletedIds };
}

/** By message id. Only the author of a message can edit it. */
function newestEdits(
  events: readonly TimelineMessage[],
  messages: ReadonlyMap<string, TimelineMessage>,
): Map<string, TimelineMessage> {
  const edits = new Map<string, TimelineMessage>();
  for (const event of events) {
    const target = event.kind === VELK_EDIT_KIND ? messages.get(lastTargetId(event.tags) ?? '') : undefined;
    if (!target || target.pubkey !== event.pubkey) continue;
    const known = edits.get(target.id);
    if (!known || isNewer(event, known)) edits.set(target.id, event);
  }
  return edits;
}

const editedMessage = lastPairMemo((message: TimelineMessage, edit: TimelineMessage): TimelineMessage => ({
  ...message,
  content: edit.content,
  tags: [
    ...message.tags.filter(([name]) => name !== 'imeta' && name !== 'edited'),
    ...edit.tags.filter(([name]) => name === 'imeta' || name === 'emoji'),
    ['edited', String(edit.created_at)],
  ],
}));

type Dated = Pick<TimelineMessage, 'id' | 'created_at'>;

/** Of two events with the same date the one with the lower id wins, so that every device picks the same one. */
export const isNewer = (a: Dated, b: Dated): boolean =>
  a.created_at > b.created_at || (a.created_at === b.created_at && a.id < b.id);
