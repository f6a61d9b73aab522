import { useEffect, useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { type PlacedMessages, useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useShownMessages } from '#src/community/view/shown-messages.ts';
import { type ArrivalsByChannel, SourceChannel } from '../source-channel.tsx';
import { type LookOfMessage, withOrigin } from './moved-message.tsx';
import { transportWithTopics } from './place-messages.ts';
import { isTouchedByMoves, movedInto, type TopicMoves } from './topic-moves.ts';
import { useTopicMoves } from './use-topic-moves.ts';

const NOTHING: readonly TimelineMessage[] = [];

export interface ChannelTopicsProps {
  readonly channelId: ChannelId;
  /** How messages look that weren't moved. */
  readonly look: LookOfMessage;
}

/** Adds messages that staff have moved into the open channel, and removes those that they have moved away. */
export function ChannelTopics({ channelId, look }: ChannelTopicsProps) {
  const { channels, community } = useCommunityPage();
  const { moves } = useTopicMoves(community, channels);
  const [, setTools] = useChannelTools() ?? [];
  const [arrivals, setArrivals] = useState<ArrivalsByChannel>(new Map());

  const [messageLook] = useState(() => withOrigin(channelId, look));
  useEffect(() => setTools?.((tools) => ({ ...tools, messageLook })), [setTools, messageLook]);

  const placed = isTouchedByMoves(channelId, moves) ? placedIn(channelId, moves, arrivals) : undefined;
  useEffect(() => {
    setTools?.((tools) => ({ ...tools, placed }));
    return () => setTools?.((tools) => ({ ...tools, placed: undefined }));
  }, [setTools, placed]);
  useShownMessages(placed?.arrived ?? NOTHING);

  const sources = movedInto(channelId, moves);
  return channels.map((channel) => {
    const ids = sources.get(channel.idHex);
    return ids && <SourceChannel key={channel.idHex} channel={channel} ids={ids} setArrivals={setArrivals} />;
  });
}

function placedIn(channelId: ChannelId, moves: TopicMoves, byChannel: ArrivalsByChannel): PlacedMessages {
  const arrivals = [...byChannel.values()];
  return {
    arrived: arrivals.flatMap(({ messages, replies }) => [...messages, ...replies]),
    transportOf: (own, span, { messageId, threadRoot }) =>
      transportWithTopics(own, { arrivals, channelId, moves, named: [messageId, threadRoot], span }),
  };
}
