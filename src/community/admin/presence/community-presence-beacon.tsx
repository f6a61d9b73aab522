import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { presenceStreamKey } from './presence-message.ts';
import type { PresenceStates } from './presence-sessions.ts';
import { keptPresence } from './kept-presence.ts';
import { livePresenceStates, presenceStates, subscribePresenceStates } from './presence-states.ts';
import { startPresenceBeacon } from './start-presence-beacon.ts';
import { useIsMember } from './use-is-member.ts';

/** Announces the account's presence to the members of this deployment's community, and receives theirs. */
export function CommunityPresenceBeacon(): null {
  usePresenceBeacon(useCommunity(CONFIGURED_COMMUNITY_ID));
  return null;
}

export function usePresenceBeacon(community: Community | undefined): void {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const isMember = useEffectEvent(useIsMember(community, user?.pubkey));
  const start = useEffectEvent(() =>
    user && community
      ? startPresenceBeacon({ pool, user, community, isMember: (pubkey) => isMember(pubkey) })
      : undefined,
  );
  // A stable key, because `community` changes with every new key. Restarting would show everyone as absent until they
  // are heard again.
  const place = community && [presenceStreamKey(community).pk, ...community.relays].join();
  useEffect(() => start(), [pool, user, place]);
}

export interface Presence {
  readonly states: PresenceStates;
  /** If `true`, missing members are away. Otherwise, not everyone may have been heard yet. */
  readonly isWhole: boolean;
}

export function usePresence(community: CommunityId | undefined, account: Pubkey | undefined): Presence {
  const live = useSyncExternalStore(subscribePresenceStates, () => livePresenceStates(community, account));
  const heard = useSyncExternalStore(subscribePresenceStates, presenceStates);
  const kept = useMemo(() => community && account && keptPresence(community, account), [community, account]);
  return useMemo(() => {
    if (live) return { states: live, isWhole: true };
    const self = account ? ([[account, 'online']] as const) : [];
    return { states: new Map([...self, ...(kept ?? []), ...heard]), isWhole: kept !== undefined };
  }, [account, heard, kept, live]);
}
