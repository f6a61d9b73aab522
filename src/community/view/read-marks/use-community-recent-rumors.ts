// The newest rumors that the device has of every channel in a community, for lists that combine all channels.
import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { loadRecentByChannel } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { revisionOf } from '../revision-of.ts';
import { useRereadChannels } from '../use-reread-channels.ts';

/** Identifies the newest rumors of these channels. */
const communityRumorsKey = (communityId: CommunityId | null, channelIds: string, sort: string | number) =>
  ['tavrine-community-rumors', communityId, channelIds, sort] as const;

type RumorsByChannel = ReadonlyMap<ChannelId, readonly ChannelRumor[]>;

export const PER_CHANNEL = 200;
const NONE: RumorsByChannel = new Map();
const NO_CHANNELS: readonly ChannelId[] = [];

/** A channel keeps its array until something in it changes. `counts`: selects the rumors to include. */
export function useCommunityRecentRumors(
  communityIdHex: CommunityId | undefined,
  channelIds: readonly ChannelId[],
  counts?: (rumor: ChannelRumor) => boolean,
): { readonly byChannel: RumorsByChannel; readonly isLoading: boolean } {
  // Sorted, because the order of the channels doesn't matter.
  const joinedIds = channelIds.toSorted().join();
  const sort = counts ? revisionOf(counts) : 'all';
  const queryKey = useMemo(
    () => communityRumorsKey(communityIdHex ?? null, joinedIds, sort),
    [communityIdHex, joinedIds, sort],
  );
  const isEnabled = useBootSettled() && communityIdHex !== undefined && channelIds.length > 0;
  const { data = NONE, isPending } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: ({ signal }): Promise<RumorsByChannel> =>
      loadRecentByChannel(communityIdHex!, channelIds, { counts, perChannel: PER_CHANNEL, signal }),
    enabled: isEnabled,
    // If a channel was created or deleted, the data of the others is still valid.
    placeholderData: (before, last) => (last?.queryKey[1] === communityIdHex ? before : undefined),
    staleTime: Number.POSITIVE_INFINITY,
    structuralSharing: false,
  });
  useRereadChannels(communityIdHex ? channelIds : NO_CHANNELS, {
    queryKey,
    read: (ids) => loadRecentByChannel(communityIdHex!, ids, { counts, perChannel: PER_CHANNEL }),
    share: (known, fresh) => shareRowsByRumorId(known, fresh) as typeof fresh,
  });
  return { byChannel: data, isLoading: isEnabled && isPending };
}
