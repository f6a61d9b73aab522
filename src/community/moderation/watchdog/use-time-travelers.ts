import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { nowMs, onClockCorrected } from '#src/core/clock.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { findTimeTravelers, type TimeTraveler } from './find-time-travelers.ts';
import { loadMessagesAhead } from './load-messages-ahead.ts';

/** Members' messages with a future date. */
const messagesAheadKey = (communityId: CommunityId | null, channelIds: string) =>
  ['tavrine', 'messages-ahead', communityId, channelIds] as const;

const REREAD_MS = 1_000;
const NONE: readonly PlainRumor[] = [];

/** Updated when new messages arrive. */
export function useTimeTravelers(): readonly TimeTraveler[] {
  const { channels, community, me, members } = useCommunityPage();
  const queryClient = useQueryClient();
  const communityId = community?.idHex;
  const channelIds = channels
    .map(({ idHex }) => idHex)
    .toSorted()
    .join();
  const { data: posts = NONE } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: messagesAheadKey(communityId ?? null, channelIds),
    queryFn: async ({ signal }) => {
      const found = await loadMessagesAhead(communityId!, new Set(channelIds.split(',') as ChannelId[]), signal);
      return found.length > 0 ? found : NONE;
    },
    // Keeps the notice while the list of channels changes.
    placeholderData: (before, last) => (last?.queryKey[2] === communityId ? before : undefined),
    enabled: useBootSettled() && communityId !== undefined,
    staleTime: 0,
    // The differences decrease with every read, so results are never equal.
    structuralSharing: false,
  });
  useEffect(() => {
    const scopes = channelIds.split(',').map(channelScope);
    const queryKey = messagesAheadKey(communityId ?? null, channelIds);
    const reread = throttled(REREAD_MS, () => void queryClient.invalidateQueries({ queryKey }));
    // If the device's clock is slow, all messages seem to come from the future until the relay time is known.
    const stopWatchingClock = onClockCorrected(() => reread.ring());
    const stopListening = subscribeWireScopes((changed) => scopes.some((scope) => changed.has(scope)) && reread.ring());
    return () => {
      stopWatchingClock();
      stopListening();
    };
  }, [queryClient, communityId, channelIds]);
  // Ignores people who were kicked or banned, since their messages can remain for years.
  return findTimeTravelers(posts, nowMs(), me).filter(({ author }) => members.includes(author));
}
