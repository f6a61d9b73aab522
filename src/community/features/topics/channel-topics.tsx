import { useEffect, useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { type MovedMessages, useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useShownMessages } from '#src/community/view/shown-messages.ts';
import { type ArrivalsByChannel, SourceChannel } from '../source-channel.tsx';
import { type ExtrasOfMessage, withOrigin } from './moved-message.tsx';
import { transportWithTopics } from './place-messages.ts';
import { isTouchedByMoves, movedInto, type TopicMoves } from './topic-moves.ts';
import { useTopicMoves } from './use-topic-moves.ts';

const NOTHING: readonly TimelineMessage[] = [];

export interface ChannelTopicsProps {
  readonly channelId: ChannelId;
  /** For messages that weren't moved. */
  readonly extrasOf: ExtrasOfMessage;
}

/** Adds messages that staff have moved into the open channel, and removes those that they have moved away. */
export function ChannelTopics({ channelId, extrasOf }: ChannelTopicsProps) {
  const { channels, community } = useCommunityPage();
  const { moves } = useTopicMoves(community, channels);
  const [, setTools] = useChannelTools() ?? [];
  const [arrivals, setArrivals] = useState<ArrivalsByChannel>(new Map());

  const [messageExtras] = useState(() => withOrigin(channelId, extrasOf));
  useEffect(() => setTools?.((tools) => ({ ...tools, messageExtras })), [setTools, messageExtras]);

  const moved = isTouchedByMoves(channelId, moves) ? movedMessages(channelId, moves, arrivals) : undefined;
  useEffect(() => {
    setTools?.((tools) => ({ ...tools, moved }));
    return () => setTools?.((tools) => ({ ...tools, moved: undefined }));
  }, [setTools, moved]);
  useShownMessages(moved?.arrived ?? NOTHING);

  const sources = movedInto(channelId, moves);
  return channels.map((channel) => {
    const ids = sources.get(channel.idHex);
    return ids && <SourceChannel key={channel.idHex} channel={channel} ids={ids} setArrivals={setArrivals} />;
  });
}

function movedMessages(channelId: ChannelId, moves: TopicMoves, byChannel: ArrivalsByChannel): MovedMessages {
  const arrivals = [...byChannel.values()];
  return {
    arrived: arrivals.flatMap(({ messages, replies }) => [...messages, ...replies]),
    transportOf: (base, span, { messageId, threadRoot }) =>
      transportWithTopics(base, { arrivals, channelId, moves, named: [messageId, threadRoot], span }),
  };
}
