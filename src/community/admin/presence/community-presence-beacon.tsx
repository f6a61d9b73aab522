import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import type { PresenceStates } from './presence-sessions.ts';
import { presenceStates, subscribePresenceStates } from './presence-states.ts';
import { startPresenceBeacon } from './start-presence-beacon.ts';
import { useCommunityMemberSet } from './use-community-member-set.ts';

/** Shows the account to the other members of this deployment's own community, and them to it. */
export function CommunityPresenceBeacon(): null {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const community = useCommunity(CONFIGURED_COMMUNITY_ID);
  const members = useCommunityMemberSet(community, user?.pubkey);
  const isMember = useEffectEvent((pubkey: Pubkey) => members.has(pubkey));
  useEffect(() => {
    if (!user || !community) return undefined;
    return startPresenceBeacon({ pool, user, community, isMember: (pubkey) => isMember(pubkey) });
  }, [pool, user, community]);
  return null;
}

/** Whoever is missing is away, once `presenceLooksLive`. */
export const usePresenceStates = (): PresenceStates => useSyncExternalStore(subscribePresenceStates, presenceStates);
