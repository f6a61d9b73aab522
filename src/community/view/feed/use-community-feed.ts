import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { loadRecentOf, type RecentRumors } from '#src/community/sync/store/channel-queries.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { DisplayEvents } from '../transport/display-events.ts';
import { useChannelRules } from '../use-channel-rules.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import { useFirstSeenWhereSuspicious } from '../use-first-seen.ts';
import { useQuarantines } from '../use-quarantines.ts';
import { useSpamPolicy } from '../use-spam-policy.ts';
import { mergeFeed, type FeedChannel } from './merge-feed.ts';

/** The newest messages of all channels; without the rest, every such query of the community. */
const communityFeedKey = (communityId: string | null, ...read: readonly unknown[]) =>
  ['tavrine-community-feed', communityId, ...read] as const;

const PAGE = 100;
const MAX_PER_CHANNEL = 1_000;
const REFETCH_MS = 60_000;
type RecentByChannel = ReadonlyMap<ChannelId, RecentRumors>;
const NONE: RecentByChannel = new Map();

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
  const {
    data = NONE,
    isFetching,
    isPending,
    isPlaceholderData,
  } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: communityFeedKey(communityIdHex ?? null, channelIds.join(), perChannel),
    queryFn: async ({ signal }): Promise<RecentByChannel> => {
      if (!communityIdHex) return NONE;
      const readOne = async (id: ChannelId) =>
        [id, await loadRecentOf(communityIdHex, id, { perChannel, signal })] as const;
      return new Map(await Promise.all(channelIds.map(readOne)));
    },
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

  const rumorsOf = new Map(Array.from(data, ([id, { rumors }]) => [id, rumors]));
  const firstSeen = useFirstSeenWhereSuspicious(communityIdHex, rumorsOf);
  const feedChannelOf = ([id, { readSinceMs, rumors }]: readonly [ChannelId, RecentRumors]): FeedChannel => {
    const folded = assembleChatRows(rumors, nowSeconds(), rules, {
      self,
      policy,
      firstSeen: firstSeen.get(id),
      ...rulesOf(id),
    });
    const hidden = foldSimilarMessages ? [folded.quarantined, quarantineOf(id)] : [folded.paused, folded.ruled];
    return {
      shown: folded.messages.filter(
        ({ author, rumorId }) => !mutedPubkeys.has(author) && !hidden.some((ids) => ids.has(rumorId)),
      ),
      ...(readSinceMs !== undefined && { readSinceMs }),
    };
  };
  const { hasMore, messages } = mergeFeed(rules.ready ? Array.from(data, feedChannelOf) : []);
  return {
    messages: displayEvents.of(messages),
    isLoading: isEnabled && (isPending || isPlaceholderData || !rules.ready),
    hasMore: hasMore && perChannel < MAX_PER_CHANNEL,
    isLoadingOlder: isFetching && !isPending,
    loadOlder: () => setPerChannel(Math.min(perChannel + PAGE, MAX_PER_CHANNEL)),
  };
}
