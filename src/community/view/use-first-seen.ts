import { skipToken, useQuery } from '@tanstack/react-query';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { type FirstSeen, loadFirstSeenAuthors } from '#src/community/sync/store/first-seen.ts';

/** When users were first seen in a channel. */
const channelFirstSeenKey = (communityId: CommunityId | null, channelId: ChannelId | null) =>
  ['tavrine-channel-first-seen', communityId, channelId] as const;

const SPAN_MS = 604_800_000;
const MAX_MESSAGES = 4_000;
const REFRESH_MS = 300_000;

/** `undefined` until loaded. */
export const useFirstSeen = (
  communityIdHex: CommunityId | undefined,
  channelIdHex: ChannelId | undefined,
): FirstSeen | undefined =>
  useQuery({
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
  }).data;
