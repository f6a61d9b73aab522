// Applies staff's message moves to a channel's timeline.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import type { ChannelSpan } from '#src/community/view/reading/channel-pager.ts';
import { messagesWithin } from '#src/community/view/transport/channel-list.ts';
import { type Arrivals, transportToSources } from '../source-transport.ts';
import { messageTopics, type TopicMoves } from './topic-moves.ts';

export interface Placing {
  readonly channelId: ChannelId;
  readonly moves: TopicMoves;
  readonly arrivals: readonly Arrivals[];
  /** The loaded part of the channel, in Unix seconds. */
  readonly span: ChannelSpan | undefined;
  /** Ids of messages in the page's address. They are shown even if they were moved away. */
  readonly named: readonly (string | undefined)[];
}

export const transportWithTopics = (base: TimelineTransport, placing: Placing): TimelineTransport => ({
  ...transportToSources(base, placing.arrivals),
  messages: topicMessages(base, placing),
});

function topicMessages(base: TimelineTransport, placing: Placing): readonly TimelineMessage[] {
  const { arrivals, channelId, moves, named, span } = placing;
  const staying = base.messages.filter(
    (message) => named.includes(message.id) || messageTopics(message, moves).includes(channelId),
  );
  // Replies that were moved together with their thread are shown only in the thread.
  const isInThread = (message: TimelineMessage) =>
    moves.get(commentRootEventId(message) ?? '')?.destinations.includes(channelId) === true;
  const all = arrivals
    .flatMap(({ messages, transport }) => messages.filter(({ id }) => !transport.quarantinedIds?.has(id)))
    .filter((message) => !isInThread(message))
    .toSorted((a, b) => a.created_at - b.created_at);
  // Moved messages that are older than the loaded part appear when that time is loaded.
  return mergeByTime(staying, messagesWithin(all, span && { ...span, from: base.hasMore ? span.from : -Infinity }));
}

/** Keeps the order of both lists, so that a reply never comes before its parent. */
function mergeByTime(
  messages: readonly TimelineMessage[],
  arrived: readonly TimelineMessage[],
): readonly TimelineMessage[] {
  const waiting = [...arrived].reverse();
  const merged: TimelineMessage[] = [];
  for (const message of messages) {
    while ((waiting.at(-1)?.created_at ?? Infinity) < message.created_at) merged.push(waiting.pop()!);
    merged.push(message);
  }
  return [...merged, ...waiting.reverse()];
}
