import { queryOptions, skipToken, useQueries, useQuery, type UseQueryResult } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { isSuspicious } from '#src/community/sync/rows/spam/detect-chat-flood.ts';
import { type FirstSeen, loadFirstSeenAuthors } from '#src/community/sync/store/first-seen.ts';
import { useSpamPolicy } from './use-spam-policy.ts';

/** When people were first seen in a channel. */
const channelFirstSeenKey = (communityId: string | null, channelId: string | null) =>
  ['tavrine-channel-first-seen', communityId, channelId] as const;

const SPAN_MS = 604_800_000;
const MAX_MESSAGES = 4_000;
const REFRESH_MS = 300_000;

const firstSeenQuery = (communityIdHex: CommunityId | undefined, channelIdHex: ChannelId | undefined) =>
  queryOptions<FirstSeen>({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: channelFirstSeenKey(communityIdHex ?? null, channelIdHex ?? null),
    queryFn:
      communityIdHex && channelIdHex
        ? ({ signal }) =>
            loadFirstSeenAuthors(communityIdHex, channelIdHex, {
              sinceMs: nowMs() - SPAN_MS,
              limit: MAX_MESSAGES,
              signal,
            })
        : skipToken,
    staleTime: REFRESH_MS,
    refetchInterval: REFRESH_MS,
    structuralSharing: false,
  });

/** Nothing until it is known. */
export const useFirstSeen = (
  communityIdHex: CommunityId | undefined,
  channelIdHex: ChannelId | undefined,
): FirstSeen | undefined => useQuery(firstSeenQuery(communityIdHex, channelIdHex)).data;

/** For lists of all channels. Of most of them nobody has to know it, since nothing in them looks like spam. */
export function useFirstSeenWhereSuspicious(
  communityIdHex: CommunityId | undefined,
  byChannel: ReadonlyMap<ChannelId, readonly PlainRumor[]>,
): ReadonlyMap<ChannelId, FirstSeen> {
  const self = useCurrentUser().user?.pubkey;
  const policy = useSpamPolicy();
  const channelIds = useMemo(
    () => [...byChannel].flatMap(([id, rumors]) => (isSuspicious(rumors, self, policy) ? [id] : [])),
    [byChannel, self, policy],
  );
  const found = useQueries({ queries: channelIds.map((id) => firstSeenQuery(communityIdHex, id)), combine: dataOf });
  // The same map while nothing in it changes: what is folded with it is folded again for another.
  return useMemo(
    () => new Map(channelIds.flatMap((id, at) => (found[at] ? [[id, found[at]] as const] : []))),
    [channelIds, found],
  );
}

const dataOf = (results: readonly UseQueryResult<FirstSeen>[]) => results.map(({ data }) => data);
