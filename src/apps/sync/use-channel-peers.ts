import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { parsePeerAdvert, type SentPeerAdvert } from '#src/core/realtime-peers.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import type { ChannelSender } from '#src/community/sync/send/channel-sender.ts';
import { queryChannelAppRumors } from '#src/community/sync/store/app-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { APP_QUERY_OPTIONS } from './state-update.ts';

const channelPeersKey = (channelId = '') => ['tavrine', 'webxdc-peers', channelId] as const;

/** Limited, because finding the addresses means reading everything that apps have written in the channel. */
const REREAD_EVERY_MS = 5_000;

/** The addresses of members who run an app in the channel; undefined until they are loaded. */
export function useChannelPeers(
  place: Pick<ChannelSender, 'channel' | 'community'> | undefined,
  isRefused: (row: ChannelRumor) => boolean,
): readonly SentPeerAdvert[] | undefined {
  const { channel, community } = place ?? {};
  const id = channel?.idHex ?? '';
  const queryClient = useQueryClient();
  const { data } = useQuery({
    ...APP_QUERY_OPTIONS,
    queryKey: channelPeersKey(id),
    queryFn:
      community && channel
        ? async ({ signal }) =>
            // Removed members can still announce an address under the old keys.
            (await queryChannelAppRumors(community.idHex, channel.idHex, channel.current.epoch, { signal })).flatMap(
              (row) => {
                const advert = parsePeerAdvert(row.content);
                return advert ? { advert, row } : [];
              },
            )
        : skipToken,
  });
  useEffect(() => {
    if (!id) return undefined;
    const rereads = throttled(
      REREAD_EVERY_MS,
      () => void queryClient.invalidateQueries({ queryKey: channelPeersKey(id) }),
    );
    return subscribeWireScopes((scopes) => {
      if (scopes.has(channelScope(id)) || scopes.has(channelHistoryScope(id))) rereads.ring();
    });
  }, [queryClient, id]);
  return data?.flatMap(({ advert, row }) => (isRefused(row) ? [] : { author: row.author, advert, ms: row.ms }));
}
