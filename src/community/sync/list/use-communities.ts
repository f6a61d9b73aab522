// Hooks for the joined communities. A join counts immediately, before the published list contains it.
import { useEffect, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useCommunityBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityFromEntry } from './join-material.ts';
import { EMPTY_LIST, holdsCommunity, isCommunityExcluded, liveCommunityEntries } from './live-entries.ts';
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

/** The published communities, without those blocked by the operator. */
export function useSavedCommunityEntries(): readonly CommunityListEntry[] {
  const { data } = useCommunityList();
  const isBlocked = useCommunityBlockedPredicate();
  return liveCommunityEntries(data?.list ?? EMPTY_LIST).filter(({ community_id }) => !isBlocked(community_id));
}

/** Like `useSavedCommunityEntries`, followed by joins that aren't in the list yet. */
export function useCommunityEntries(): readonly CommunityListEntry[] {
  const list = useCommunityList().data?.list ?? EMPTY_LIST;
  const isBlocked = useCommunityBlockedPredicate();
  const pending = usePendingJoins().filter(({ community_id }) => !holdsCommunity(list, community_id));
  return [...liveCommunityEntries(list), ...pending].filter(({ community_id }) => !isBlocked(community_id));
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
