// Determines which messages appear in a channel's main list, and which in threads.
import { dedupeCalendarEvents } from '#src/chat/timeline/fold/events/calendar-events.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import type { ChatRow, ChatRowSet } from '#src/community/sync/rows/types.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import type { Epoch } from '#src/community/protocol/types.ts';
import type { ChannelSpan } from '../reading/channel-pager.ts';

/**
 * Merges messages and calendar events by time. Messages keep their order, because a reply never comes before the
 * message it replies to.
 */
export function withCalendarEvents(messages: readonly ChatRow[], events: readonly ChatRow[]): readonly ChatRow[] {
  if (events.length === 0) return messages;
  const waiting = [...events];
  const all: ChatRow[] = [];
  for (const message of messages) {
    while (waiting[0] && waiting[0].ms < message.ms) all.push(waiting.shift()!);
    all.push(message);
  }
  return [...all, ...waiting];
}

/** Shows a changed event only where the change was announced. */
export function withoutOldEditions(
  messages: readonly TimelineMessage[],
  events: readonly TimelineMessage[],
): readonly TimelineMessage[] {
  const newest = new Set(dedupeCalendarEvents(events).map(({ event }) => event.id));
  const old = new Set(events.flatMap(({ id }) => (newest.has(id) ? [] : id)));
  return old.size > 0 ? messages.filter(({ id }) => !old.has(id)) : messages;
}

export interface SplitMessages {
  readonly topLevel: readonly TimelineMessage[];
  /** By the id of the thread's first message, oldest reply first. */
  readonly replies: ReadonlyMap<string, readonly TimelineMessage[]>;
}

/** Leaves out replies by muted users, whose avatars would otherwise appear below the messages of others. */
export function splitThreads(messages: readonly TimelineMessage[], muted: ReadonlySet<string>): SplitMessages {
  const topLevel: TimelineMessage[] = [];
  const replies = new Map<string, TimelineMessage[]>();
  for (const message of messages) {
    const root = message.kind === COMMENT_KIND ? tagValue(message.tags, 'E') : undefined;
    if (!root) topLevel.push(message);
    else if (!muted.has(message.pubkey)) appendTo(replies, root, message);
  }
  return { topLevel, replies };
}

export function messagesWithin(
  messages: readonly TimelineMessage[],
  { from, to = Infinity }: ChannelSpan = { from: -Infinity },
): readonly TimelineMessage[] {
  const isShown = ({ created_at }: TimelineMessage) => created_at >= from && created_at <= to;
  return messages.every(isShown) ? messages : messages.filter(isShown);
}

/**
 * The first message after each key change. Never one that is held back: it couldn't be collapsed below a divider, and
 * people who were locked out can write under each of their old keys in turn.
 */
export function rotationDividers(
  messages: readonly TimelineMessage[],
  openedById: ReadonlyMap<string, { readonly epoch?: Epoch | undefined }>,
  { paused, ruled }: Pick<ChatRowSet, 'paused' | 'ruled'>,
): Set<string> {
  const dividers = new Set<string>();
  let last: Epoch | undefined;
  for (const { id } of messages) {
    const epoch = openedById.get(id)?.epoch;
    if (epoch === undefined || paused.has(id) || ruled.has(id)) continue;
    if (last !== undefined && epoch !== last) dividers.add(id);
    last = epoch;
  }
  return dividers;
}
