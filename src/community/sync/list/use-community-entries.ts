import { useCommunityBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { EMPTY_LIST, holdsCommunity, liveCommunityEntries } from './live-entries.ts';
import type { CommunityListEntry } from './types.ts';
import { useCommunityList } from './use-community-list.ts';
import { usePendingJoins } from './use-communities.ts';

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
