import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { communityFeedKey } from '#src/core/names/later-query-keys.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { CHANNEL_MESSAGE_KINDS } from '#src/community/sync/store/channel-kinds.ts';
import { loadRecentByChannel } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { DisplayEvents } from '#src/community/view/transport/display-events.ts';
import { useChannelRules } from '#src/community/view/use-channel-rules.ts';
import { useCommunityMessageRules } from '#src/community/view/use-community-message-rules.ts';
import { useQuarantines } from '#src/community/view/use-quarantines.ts';
import { useSpamPolicy } from '#src/community/view/use-spam-policy.ts';
import { mergeFeed, type FeedChannel } from './merge-feed.ts';

const PAGE = 100;
const MAX_PER_CHANNEL = 1_000;
const REFETCH_MS = 60_000;
const NONE: ReadonlyMap<ChannelId, readonly ChannelRumor[]> = new Map();

export interface CommunityFeed {
  /** Newest first. */
  readonly messages: readonly TimelineMessage[];
  readonly isLoading: boolean;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  readonly loadOlder: () => void;
}

/** The newest messages of all channels of a community as one list, as far as this device has them. */
export function useCommunityFeed(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
): CommunityFeed {
  const queryClient = useQueryClient();
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const foldSimilarMessages = useSetting('foldSimilarMessages');
  const policy = useSpamPolicy();
  const rules = useCommunityMessageRules(community);
  const rulesOf = useChannelRules(community, channels);
  const quarantineOf = useQuarantines(community?.idHex);
  const [perChannel, setPerChannel] = useState(PAGE);
  const [displayEvents] = useState(() => new DisplayEvents());

  const communityIdHex = community?.idHex;
  const channelIds = channels.map(({ idHex }) => idHex);
  const isEnabled = communityIdHex !== undefined && channelIds.length > 0;
  const { data, isFetching, isPlaceholderData } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: communityFeedKey(communityIdHex ?? null, channelIds.join(), perChannel),
    queryFn: async ({ signal }): Promise<ReadonlyMap<ChannelId, readonly ChannelRumor[]>> =>
      communityIdHex ? loadRecentByChannel(communityIdHex, channelIds, { perChannel, signal }) : NONE,
    enabled: isEnabled,
    staleTime: Number.POSITIVE_INFINITY,
    // Nobody has listened while the feed was closed.
    refetchOnMount: 'always',
    refetchInterval: REFETCH_MS,
    placeholderData: keepPreviousData,
    structuralSharing: false,
  });
  useWireScopes((scopes) => {
    if (!communityIdHex || !channelIds.some((id) => scopes.has(channelScope(id)))) return;
    void queryClient.invalidateQueries({ queryKey: communityFeedKey(communityIdHex) });
  });

  const feedChannelOf = ([id, rumors]: readonly [ChannelId, readonly ChannelRumor[]]): FeedChannel => {
    const folded = assembleChatRows(rumors, rules, { self, policy, ...rulesOf(id) });
    const hidden = foldSimilarMessages ? [folded.quarantined, quarantineOf(id)] : [folded.paused, folded.ruled];
    const read = rumors.filter(({ kind }) => CHANNEL_MESSAGE_KINDS.includes(kind));
    return {
      shown: folded.messages.filter(
        ({ author, rumorId }) => !mutedPubkeys.has(author) && !hidden.some((ids) => ids.has(rumorId)),
      ),
      ...(read.length >= perChannel && { readSinceMs: Math.min(...read.map(({ ms }) => ms)) }),
    };
  };
  const { hasMore, messages } = mergeFeed(data && rules.ready ? Array.from(data, feedChannelOf) : []);
  return {
    messages: displayEvents.of(messages),
    isLoading: isEnabled && (data === undefined || isPlaceholderData || !rules.ready),
    hasMore: hasMore && perChannel < MAX_PER_CHANNEL,
    isLoadingOlder: isFetching && data !== undefined,
    loadOlder: () => setPerChannel(Math.min(perChannel + PAGE, MAX_PER_CHANNEL)),
  };
}
