import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { deriveGuestbookState, type GuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { guestbookKeyOf, readGuestbookRumors, watchGuestbookRumors } from './guestbook-rumors-query.ts';

const STALE_MS = 30_000;
const POLL_MS = 60_000;
/** Maximum delay of browser timers. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export interface GuestbookQuery extends Partial<GuestbookState> {
  /** The raw entries. */
  readonly data: readonly PlainRumor[] | undefined;
  readonly isLoading: boolean;
}

/**
 * Members who joined, left or were kicked, with their time-outs and nicknames. Starts with stored data, then updates
 * from relays.
 */
export function useGuestbook(community: Community | undefined, { poll = true } = {}): GuestbookQuery {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const { data: controlState } = useControlState(community);
  const { data: dissolvedAtMs } = useCommunityDissolved(community);
  const [wokenMs, setWokenMs] = useState(0);
  const { data, isLoading } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: guestbookKeyOf(community),
    queryFn: async () => (community ? readGuestbookRumors(queryClient, nostr, community) : []),
    enabled: community !== undefined,
    staleTime: STALE_MS,
    refetchInterval: poll ? POLL_MS : false,
    structuralSharing: false,
    select: (rumors: readonly PlainRumor[]) => {
      const atMs = Math.max(nowMs(), wokenMs);
      const state =
        community && deriveGuestbookState(community, rumors, controlState, dissolvedAtMs ?? undefined, atMs);
      return { rumors, state };
    },
  });
  useEffect(() => (community ? watchGuestbookRumors(queryClient, community) : undefined), [queryClient, community]);

  const validUntil = data?.state?.validUntil ?? Number.POSITIVE_INFINITY;
  useEffect(() => {
    if (validUntil === Number.POSITIVE_INFINITY) return undefined;
    const timer = setTimeout(() => setWokenMs(nowMs()), Math.min(validUntil - nowMs() + 50, LONGEST_TIMER_MS));
    return () => clearTimeout(timer);
  }, [validUntil, wokenMs]);
  return { data: data?.rumors, isLoading, ...data?.state };
}
