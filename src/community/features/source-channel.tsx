import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, type Dispatch, type SetStateAction } from 'react';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { mayWriteAtAll, useCommunityPage } from '#src/community/view/community-page.ts';
import { channelFocusKey } from '#src/community/view/reading/use-channel-rows.ts';
import { useTavrineTransport } from '#src/community/view/transport/use-tavrine-transport.ts';
import type { Arrivals } from './source-transport.ts';

/** So far back a new device looks for messages that it doesn't have. */
const MAX_PAGES = 5;

export type ArrivalsByChannel = ReadonlyMap<ChannelId, Arrivals>;

export interface SourceChannelProps {
  readonly channel: CommunityChannel;
  readonly ids: readonly EventId[];
  readonly setArrivals: Dispatch<SetStateAction<ArrivalsByChannel>>;
}

/** Follows another channel for the sake of the messages that came from there. */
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
  const wanted = new Set<string | undefined>(ids);
  const messages = allMessages.filter(({ id }) => wanted.has(id));
  // The device may not have all of them yet.
  const isMissing = messages.length < ids.length;
  const queryClient = useQueryClient();
  useWireScopes((scopes) => {
    if (!isMissing || !page.community || !scopes.has(channelScope(channel.idHex))) return;
    void queryClient.invalidateQueries({ queryKey: channelFocusKey(page.community.idHex, channel.idHex) });
  });
  const { hasMore = false, isLoading, isLoadingOlder = false, loadOlder } = transport;
  const canLook = isMissing && hasMore && !isLoading && !isLoadingOlder;
  const pagesAsked = useRef(0);
  const look = useEffectEvent(() => {
    // What is older still comes with the history of all channels.
    if (pagesAsked.current++ < MAX_PAGES) loadOlder?.().catch(() => {});
  });
  useEffect(() => {
    if (canLook) look();
  }, [canLook]);
  return {
    transport,
    messages,
    replies: allMessages.filter((message) => wanted.has(commentRootEventId(message))),
  };
}
