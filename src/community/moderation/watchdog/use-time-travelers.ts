import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { nowMs, onClockCorrected } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { findTimeTravelers, type TimeTraveler } from './find-time-travelers.ts';
import { loadMessagesAhead } from './load-messages-ahead.ts';

/** What members have dated later than now. */
const messagesAheadKey = (communityId: string | null, channelIds: string) =>
  ['tavrine', 'messages-ahead', communityId, channelIds] as const;

const REREAD_MS = 1_000;
const NONE: readonly PlainRumor[] = [];

/** Looked for anew when messages come. */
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
    // While the channels change, the notice above them stays.
    placeholderData: (before, last) => (last?.queryKey[2] === communityId ? before : undefined),
    enabled: useBootSettled() && communityId !== undefined,
    staleTime: 0,
    // Each reading has them a little less far ahead.
    structuralSharing: false,
  });
  useEffect(() => {
    const scopes = channelIds.split(',').map(channelScope);
    const queryKey = messagesAheadKey(communityId ?? null, channelIds);
    const reread = throttled(REREAD_MS, () => void queryClient.invalidateQueries({ queryKey }));
    // On a device whose clock is behind, everybody seems to write from the future until the relays have told the time.
    const stopWatchingClock = onClockCorrected(() => reread.ring());
    const stopListening = subscribeWireScopes((changed) => scopes.some((scope) => changed.has(scope)) && reread.ring());
    return () => {
      stopWatchingClock();
      stopListening();
    };
  }, [queryClient, communityId, channelIds]);
  // Whoever was kicked or banned has been dealt with. The message can be here for years.
  return findTimeTravelers(posts, nowMs(), me).filter(({ author }) => members.includes(author));
}
