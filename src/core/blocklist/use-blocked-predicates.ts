import { useSyncExternalStore } from 'react';
import { blocklistRevision, isCommunityBlocked, isUserBlocked, onBlocklistChange } from './blocklist.ts';

/** `isCommunityBlocked` as a function that is a new one after each change, so that what depends on it draws again. */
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
