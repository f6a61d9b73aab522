import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { useContext, useMemo, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import type { SpamPolicy } from '#src/community/sync/rows/spam/spam-policy.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { ChannelRules } from '#src/community/protocol/rules/channel-rules.ts';
import { loadRecentOf, type RecentRumors } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { CommunityMessageRules } from '../community-message-rules.ts';
import { revisionOf } from '../revision-of.ts';
import { RecentValues } from '../recent-values.ts';
import { DisplayEvents } from '../transport/display-events.ts';
import { useChannelRules, useGuestbookRules, useJoinTimes } from '../use-channel-rules.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import { useRereadChannels } from '../use-reread-channels.ts';
import { useQuarantines } from '../use-quarantines.ts';
import { useSpamPolicy } from '../use-spam-policy.ts';
import { mergeFeed, type FeedChannel } from './merge-feed.ts';
import type { JoinTimes } from '#src/community/sync/rows/spam/join-times.ts';

/** The latest messages of all channels. */
const communityFeedKey = (
  communityId: CommunityId | null,
  channelIds: string,
  perChannel: number,
  sort: string | number,
) => ['tavrine-community-feed', communityId, channelIds, perChannel, sort] as const;

const PAGE = 100;
const MAX_PER_CHANNEL = 1_000;
/** Refetches, because messages expire and those with a future date become due. */
const REFETCH_MS = 60_000;
const KEPT_CHANNELS = 1_000;
type RecentByChannel = ReadonlyMap<ChannelId, RecentRumors>;
const NONE: RecentByChannel = new Map();
const NO_CHANNELS: readonly ChannelId[] = [];

export interface CommunityFeed {
  /** Newest first. */
  readonly messages: readonly TimelineMessage[];
  /** All messages read, including those below the point where a channel may have a gap. */
  readonly readMessages: readonly TimelineMessage[];
  readonly isLoading: boolean;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  readonly loadOlder: () => void;
}

/** The latest messages of all channels of a community in one list, as stored on this device. */
export function useCommunityFeed(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
): CommunityFeed {
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const foldSimilarMessages = useSetting('foldSimilarMessages');
  const policy = useSpamPolicy();
  const rules = useCommunityMessageRules(community);
  const rulesOf = useChannelRules(community, channels);
  const quarantineOf = useQuarantines(community?.idHex);
  const [perChannel, setPerChannel] = useState(PAGE);
  // People who were locked out can write so much under old keys that the latest messages contain nothing else.
  const [isCrowded, setIsCrowded] = useState(false);
  const counts = isCrowded ? (row: ChannelRumor) => isInForce(rulesOf(row.channelIdHex), row) : undefined;
  const [displayEvents] = useState(() => new DisplayEvents());
  const [known] = useState(() => new RecentValues(foldFeedChannel, KEPT_CHANNELS));

  const communityIdHex = community?.idHex;
  const channelIds = channels.map(({ idHex }) => idHex);
  const joinedIds = channelIds.join();
  const isEnabled = communityIdHex !== undefined && channelIds.length > 0;
  // Who counts is only known when the member lists have arrived.
  const { given } = useGuestbookRules(community);
  const sort = isCrowded ? (given ? revisionOf(given) : 'by date') : 'all';
  const queryKey = useMemo(
    () => communityFeedKey(communityIdHex ?? null, joinedIds, perChannel, sort),
    [communityIdHex, joinedIds, perChannel, sort],
  );
  const {
    data = NONE,
    isFetching,
    isPending,
    isPlaceholderData,
  } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: ({ signal }) => loadRecent(communityIdHex!, channelIds, { counts, perChannel, signal }),
    enabled: isEnabled,
    staleTime: Number.POSITIVE_INFINITY,
    refetchInterval: REFETCH_MS,
    placeholderData: keepPreviousData,
    structuralSharing: false,
  });
  useRereadChannels(communityIdHex ? channelIds : NO_CHANNELS, {
    queryKey,
    read: (ids) => loadRecent(communityIdHex!, ids, { counts, perChannel }),
    share: shareRecent,
  });

  const rumorsOf = new Map(Array.from(data, ([id, { rumors }]) => [id, rumors]));
  const isFull = (rumors: readonly ChannelRumor[]) =>
    rumors.length >= PAGE && rumors.filter((row) => !isInForce(rulesOf(row.channelIdHex), row)).length >= PAGE / 2;
  if (!isCrowded && [...rumorsOf.values()].some(isFull)) setIsCrowded(true);
  const joinTimes = useJoinTimes(community);
  const feedChannelOf = ([id, recent]: readonly [ChannelId, RecentRumors]): FeedChannel =>
    known.get(id, {
      recent,
      rules,
      channelRules: rulesOf(id),
      self,
      policy,
      joinTimes,
      mutedPubkeys,
      quarantine: foldSimilarMessages ? quarantineOf(id) : undefined,
    });
  const { hasMore, messages, read } = mergeFeed(rules.ready ? Array.from(data, feedChannelOf) : []);
  const readMessages = displayEvents.of(read);
  return {
    messages: readMessages.slice(0, messages.length),
    readMessages,
    isLoading: isEnabled && (isPending || isPlaceholderData || !rules.ready),
    hasMore: hasMore && perChannel < MAX_PER_CHANNEL,
    isLoadingOlder: isFetching && !isPending,
    loadOlder: () => setPerChannel(Math.min(perChannel + PAGE, MAX_PER_CHANNEL)),
  };
}

const isInForce = ({ standing }: ChannelRules, row: ChannelRumor): boolean =>
  !['late', 'doubtful'].includes(standing?.(row) ?? 'counts');

async function loadRecent(
  communityIdHex: CommunityId,
  channelIds: readonly ChannelId[],
  options: Parameters<typeof loadRecentOf>[2],
): Promise<RecentByChannel> {
  const readOne = async (id: ChannelId) => [id, await loadRecentOf(communityIdHex, id, options)] as const;
  return new Map(await Promise.all(channelIds.map(readOne)));
}

function shareRecent(known: RecentRumors | undefined, fresh: RecentRumors): RecentRumors {
  const rumors = shareRowsByRumorId(known?.rumors, fresh.rumors) as RecentRumors['rumors'];
  return rumors === known?.rumors && fresh.readSinceMs === known.readSinceMs ? known : { ...fresh, rumors };
}

type FeedChannelInput = Readonly<{
  recent: RecentRumors;
  rules: CommunityMessageRules;
  channelRules: ChannelRules;
  self: Pubkey | undefined;
  policy: SpamPolicy;
  joinTimes: JoinTimes | undefined;
  mutedPubkeys: ReadonlySet<string>;
  /** Messages already recognised as spam; `undefined` if spam is shown. */
  quarantine: ReadonlySet<string> | undefined;
}>;

function foldFeedChannel(input: FeedChannelInput): FeedChannel {
  const { channelRules, joinTimes, mutedPubkeys, policy, quarantine, recent, rules, self } = input;
  const { readSinceMs, rumors } = recent;
  const folded = assembleChatRows(rumors, nowSeconds(), rules, { self, policy, joinTimes, ...channelRules });
  const hidden = quarantine ? [folded.quarantined, quarantine] : [folded.paused, folded.ruled];
  return {
    shown: folded.messages.filter(
      ({ author, rumorId }) => !mutedPubkeys.has(author) && !hidden.some((ids) => ids.has(rumorId)),
    ),
    ...(readSinceMs !== undefined && { readSinceMs }),
  };
}
