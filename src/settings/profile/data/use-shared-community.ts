import { useQuery } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { latestGuestbookStates } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import { guestbookCoalesceOptions } from '#src/community/sync/control/guestbook-context.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';

const sharedCommunityKey = (pubkey = '', communityId = '') => ['shared-communities', pubkey, communityId] as const;

const STALE_MS = 60_000;

export interface SharedCommunity {
  readonly idHex: string;
  readonly name: string;
  readonly icon: unknown;
}

/** This deployment's community, if both the reader and the other user are members. Based on data on this device. */
export function useSharedCommunity(pubkey: Pubkey): SharedCommunity | undefined {
  const isMe = useCurrentUser().user?.pubkey === pubkey;
  const community = useCommunity(CONFIGURED_COMMUNITY_ID);
  const { data: control } = useControlState(community, false);
  const { data: isMember } = useQuery({
    queryKey: sharedCommunityKey(pubkey, community?.idHex),
    queryFn: async () => {
      if (!community) return false;
      const rumors = await loadPlaneRumors(community.idHex, 'guestbook');
      const states = latestGuestbookStates(rumors, guestbookCoalesceOptions(community, control, nowMs()));
      return states.get(pubkey)?.state === 'join';
    },
    enabled: !isMe && community !== undefined,
    staleTime: STALE_MS,
    refetchOnWindowFocus: false,
    networkMode: 'always',
  });
  return isMember && community
    ? { idHex: community.idHex, name: control?.metadata?.name || community.name, icon: control?.metadata?.icon }
    : undefined;
}
