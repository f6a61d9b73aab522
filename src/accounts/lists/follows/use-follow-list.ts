/*
 * Loads the signed-in account's follow list as a cached query. The device's event store can fill
 * the same cache entry through useLocalStoreSeed, while loadFollowList is the query's own loader.
 */
import { skipToken, useQuery } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useLocalStoreSeed } from '#src/core/profiles/use-local-store-seed.ts';
import { useListAccess } from '../own/use-list-access.ts';
import { FOLLOW_LIST_KIND, followListPubkeys, loadFollowList, type FollowListData } from './follow-list.ts';

export const followListKey = (pubkey = '') => ['follow-list', pubkey] as const;

const STALE_MS = 300_000;

/**
 * An event from the device says nothing about what the relays hold, so wireReady is false.
 */
const dataOf = (event: Rumor): FollowListData => ({ event, pubkeys: followListPubkeys(event), wireReady: false });
const eventOf = ({ event }: FollowListData): Rumor | undefined => event ?? undefined;

/** The users that the signed-in account follows. */
export function useFollowList() {
  const access = useListAccess();
  const pubkey = access?.user.pubkey;
  const queryKey = followListKey(pubkey);
  useLocalStoreSeed({
    queryKey: pubkey && queryKey,
    filter: { kinds: [FOLLOW_LIST_KIND], authors: pubkey ? [pubkey] : [] },
    toData: dataOf,
    getEvent: eventOf,
  });
  // Without access, skipToken keeps the query from running.
  return useQuery({
    queryKey,
    queryFn: access ? ({ signal }) => loadFollowList(access, signal) : skipToken,
    staleTime: STALE_MS,
  });
}
