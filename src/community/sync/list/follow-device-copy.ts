import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { communityListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { readDeviceCopy } from './device-copy.ts';
import { keepNewerTombstones, mergeCommunityLists } from './merge-community-lists.ts';
import type { CommunityListQueryData } from './types.ts';

/** Applies changes by other tabs to the account's list: joined and left communities, and new keys. */
export function FollowDeviceCopy(): null {
  const pubkey = useCurrentUser().user?.pubkey;
  const queryClient = useQueryClient();
  useEffect(() => {
    if (!pubkey) return undefined;
    const takeOver = () => void takeOverDeviceCopy(queryClient, pubkey).catch(() => {}); // The next sync does it.
    takeOver();
    return getLocalDb().kv.watch(communityListCacheKey(pubkey), takeOver);
  }, [queryClient, pubkey]);
  return null;
}

/** Rejects if there is a copy that can't be decrypted at the moment. */
export async function takeOverDeviceCopy(queryClient: QueryClient, pubkey: Pubkey): Promise<void> {
  const copy = await readDeviceCopy(pubkey);
  if (!copy) return;
  queryClient.setQueryData<CommunityListQueryData>(communityListKey(pubkey), (known) => {
    if (!known) return copy;
    return { ...known, list: keepNewerTombstones(mergeCommunityLists(known.list, copy.list), known.list) };
  });
}
