import { CornerDownRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ConversationProps, MessageLook } from '#src/chat/conversation/types.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { type PlacedMessages, useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useShownMessages } from '#src/community/view/shown-messages.ts';
import { type ArrivalsByChannel, SourceChannel } from '../source-channel.tsx';
import { transportWithTopics } from './place-messages.ts';
import { messageChannelId, type TopicMoves } from './topic-moves.ts';
import { useTopicMoves } from './use-topic-moves.ts';

const MESSAGES = messageDescriptorMap({
  from: { id: 'topics.movedFrom', defaultMessage: 'from {topic}' },
  original: { id: 'topics.originalMessage', defaultMessage: 'Open original message' },
});

const NOTHING: readonly TimelineMessage[] = [];

export interface ChannelTopicsProps {
  readonly channelId: ChannelId;
  /** What messages look like that nobody has moved. */
  readonly look: NonNullable<ConversationProps['messageLook']>;
}

/** Tells the open channel which messages stand in it, and which have gone. */
export function ChannelTopics({ channelId, look }: ChannelTopicsProps) {
  const { channels, community } = useCommunityPage();
  const { moves } = useTopicMoves(community, channels);
  const [, setTools] = useChannelTools() ?? [];
  const [arrivals, setArrivals] = useState<ArrivalsByChannel>(new Map());
  const [messageLook] = useState(() => lookOfMoved(channelId, look));
  useEffect(() => setTools?.((tools) => ({ ...tools, messageLook })), [setTools, messageLook]);

  const placed = placedIn(channelId, moves, arrivals);
  useEffect(() => {
    setTools?.((tools) => ({ ...tools, placed }));
    return () => setTools?.((tools) => ({ ...tools, placed: undefined }));
  }, [setTools, placed]);
  useShownMessages(placed?.arrived ?? NOTHING);

  const sources = sourcesOf(channelId, moves);
  return channels.map((channel) => {
    const ids = sources.get(channel.idHex);
    return ids && <SourceChannel key={channel.idHex} channel={channel} ids={ids} setArrivals={setArrivals} />;
  });
}

/** Nothing where staff have moved nothing. */
function placedIn(channelId: ChannelId, moves: TopicMoves, arrivals: ArrivalsByChannel): PlacedMessages | undefined {
  const isConcerned = [...moves.values()].some(
    ({ destinations, source }) => (source === channelId) !== destinations.includes(channelId),
  );
  if (!isConcerned) return undefined;
  const all = [...arrivals.values()];
  return {
    arrived: all.flatMap(({ messages, replies }) => [...messages, ...replies]),
    transportOf: (own, span, { messageId, threadRoot }) =>
      transportWithTopics(own, { arrivals: all, channelId, moves, named: [messageId, threadRoot], span }),
  };
}

/** The messages that stand in the channel and were written in others, by those. */
function sourcesOf(channelId: ChannelId, moves: TopicMoves): ReadonlyMap<ChannelId, readonly EventId[]> {
  const moved = [...moves.values()].filter(
    ({ destinations, source }) => source !== channelId && destinations.includes(channelId),
  );
  return new Map(
    Array.from(
      groupBy(moved, ({ source }) => source),
      ([id, own]) => [id, own.map((one) => one.id)],
    ),
  );
}

/** The same for a message while the channel is open, so that its row stays as it is. */
function lookOfMoved(channelId: ChannelId, look: ChannelTopicsProps['look']): ChannelTopicsProps['look'] {
  const known = new WeakMap<TimelineMessage, MessageLook>();
  return (message) => {
    const own = look(message);
    if (messageChannelId(message) === channelId) return own;
    let moved = known.get(message);
    if (!moved) {
      const heading = (
        <>
          <MovedFrom message={message} />
          {own.heading}
        </>
      );
      known.set(message, (moved = { ...own, heading, canPin: false }));
    }
    return moved;
  };
}

/** The way to where it was said. */
function MovedFrom({ message }: { readonly message: TimelineMessage }) {
  const { formatMessage } = useAppIntl();
  const nameOf = useChannelNames();
  const { channels, openMessage } = useCommunityPage();
  const channel = channels.find(({ idHex }) => idHex === messageChannelId(message));
  if (!channel) return null;
  return (
    <button
      type="button"
      data-tip={formatMessage(MESSAGES.original)}
      onClick={() => openMessage(channel.idHex, message)}
      className="flex max-w-full items-center gap-1 text-xs text-muted-foreground hover:text-foreground hover:underline touch:min-h-8"
    >
      <CornerDownRight aria-hidden className="size-3" />
      <span className="truncate">{formatMessage(MESSAGES.from, { topic: nameOf(channel) })}</span>
    </button>
  );
}
