// Hooks for the joined communities. A join counts immediately, before the published list contains it.
import { useEffect, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityFromEntry } from './join-material.ts';
import { EMPTY_LIST, holdsCommunity, isCommunityExcluded } from './live-entries.ts';
import { loadPendingJoins, pendingJoinsOf, subscribePendingJoins } from './pending-joins.ts';
import type { CommunityListEntry, PendingJoinEntry } from './types.ts';
import { useCommunityList } from './use-community-list.ts';

export function usePendingJoins(): readonly PendingJoinEntry[] {
  const pubkey = useCurrentUser().user?.pubkey;
  useEffect(() => {
    if (pubkey) void loadPendingJoins(pubkey);
  }, [pubkey]);
  return useSyncExternalStore(subscribePendingJoins, () => pendingJoinsOf(pubkey));
}

export function useCommunityListEntry(communityId: string | undefined): CommunityListEntry | undefined {
  const list = useCommunityList().data?.list ?? EMPTY_LIST;
  const pending = usePendingJoins();
  if (communityId === undefined) return undefined;
  const entries = holdsCommunity(list, communityId) ? list.entries : pending;
  return entries.find(({ community_id }) => community_id === communityId);
}

/** The community with all its keys; `undefined` if it isn't joined. */
export function useCommunity(communityId: string | undefined): Community | undefined {
  const entry = useCommunityListEntry(communityId);
  return entry && communityFromEntry(entry);
}

export function useCommunityExcluded(communityId: string | undefined): boolean {
  const entry = useCommunityListEntry(communityId);
  return entry !== undefined && isCommunityExcluded(entry);
}
