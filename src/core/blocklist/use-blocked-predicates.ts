import { useSyncExternalStore } from 'react';
import { blocklistRevision, isCommunityBlocked, isUserBlocked, onBlocklistChange } from './blocklist.ts';

/**
 * `isCommunityBlocked`, as a new function after each change of the list, so that components depending on it re-render.
 */
export const useCommunityBlockedPredicate = () => usePredicates().community;

/** The same for `isUserBlocked`. */
export const useUserBlockedPredicate = () => usePredicates().user;

const predicatesOf = (revision: number) => ({
  revision,
  community: (communityId: string) => isCommunityBlocked(communityId),
  user: (pubkey: string) => isUserBlocked(pubkey),
});

let latest = predicatesOf(-1);

function currentPredicates() {
  if (latest.revision !== blocklistRevision()) latest = predicatesOf(blocklistRevision());
  return latest;
}

const usePredicates = () => useSyncExternalStore(onBlocklistChange, currentPredicates, currentPredicates);
