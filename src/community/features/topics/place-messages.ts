// A channel as its readers see it after staff have put messages where they belong.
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
  /** The loaded part of the channel, in unix seconds. */
  readonly span: ChannelSpan | undefined;
  /** Messages that the address names. They show where it leads, also when they have gone. */
  readonly named: readonly (string | undefined)[];
}

export const transportWithTopics = (own: TimelineTransport, placing: Placing): TimelineTransport => ({
  ...transportToSources(own, placing.arrivals),
  messages: placedMessages(own, placing),
});

function placedMessages(own: TimelineTransport, placing: Placing): readonly TimelineMessage[] {
  const { arrivals, channelId, moves, named, span } = placing;
  const staying = own.messages.filter(
    (message) => named.includes(message.id) || messageTopics(message, moves).includes(channelId),
  );
  // Answers that came along with the beginning of their thread are read there.
  const isInThread = (message: TimelineMessage) =>
    moves.get(commentRootEventId(message) ?? '')?.destinations.includes(channelId) === true;
  const all = arrivals
    .flatMap(({ messages, transport }) => messages.filter(({ id }) => !transport.quarantinedIds?.has(id)))
    .filter((message) => !isInThread(message))
    .toSorted((a, b) => a.created_at - b.created_at);
  // What is older than the loaded part comes with its own time.
  return mergeByTime(staying, messagesWithin(all, span && { ...span, from: own.hasMore ? span.from : -Infinity }));
}

/** Both keep their order: an answer never stands above its question. */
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
