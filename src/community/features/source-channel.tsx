import { useEffect, type Dispatch, type SetStateAction } from 'react';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useChannelLimits } from '#src/community/view/channel/use-channel-limits.ts';
import { mayWriteAtAll, useCommunityPage } from '#src/community/view/community-page.ts';
import { useTavrineTransport } from '#src/community/view/transport/use-tavrine-transport.ts';
import type { Arrivals } from './source-transport.ts';

export type ArrivalsByChannel = ReadonlyMap<ChannelId, Arrivals>;

export interface SourceChannelProps {
  readonly channel: CommunityChannel;
  readonly ids: readonly EventId[];
  readonly setArrivals: Dispatch<SetStateAction<ArrivalsByChannel>>;
}

/** Loads another channel because some of its messages are shown here. */
export function SourceChannel({ channel, ids, setArrivals }: SourceChannelProps): null {
  const { idHex } = channel;
  const arrivals = useArrivals(channel, ids);
  useEffect(() => setArrivals((before) => new Map(before).set(idHex, arrivals)), [arrivals, idHex, setArrivals]);
  useEffect(
    () => () =>
      setArrivals((before) => {
        const others = new Map(before);
        others.delete(idHex);
        return others;
      }),
    [idHex, setArrivals],
  );
  return null;
}

function useArrivals(channel: CommunityChannel, ids: readonly EventId[]): Arrivals {
  const page = useCommunityPage();
  const { allMessages, transport } = useTavrineTransport(
    page.community,
    channel,
    mayWriteAtAll(page),
    false,
    channel.idHex,
    { shownElsewhere: ids },
  );
  const { noReactions, threadRefusal } = useChannelLimits(channel);
  const wanted = new Set<string | undefined>(ids);
  const messages = allMessages.filter(({ id }) => wanted.has(id));
  return {
    transport: { ...transport, noReactions, threadRefusal },
    messages,
    replies: allMessages.filter((message) => wanted.has(commentRootEventId(message))),
  };
}
