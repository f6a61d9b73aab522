import type { QueryClient } from '@tanstack/react-query';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { forgetHistoryViews } from '../keys/history-views.ts';
import { forgetWriterKeys } from '../keys/writer-keys.ts';
import { applyCommunityListAction } from './apply-list-action.ts';
import { readDeviceCopy } from './device-copy.ts';
import { saveDeviceCopy } from './save-device-copy.ts';
import type { CommunityListQueryData, CommunityRemoval } from './types.ts';

/** Removes a community from this device immediately. The next sync publishes the removal. */
export async function removeCommunityLocally(
  queryClient: QueryClient,
  pubkey: Pubkey,
  communityId: CommunityId,
  removedAt: number,
  removedBy?: CommunityRemoval,
): Promise<void> {
  const key = communityListKey(pubkey);
  const known = queryClient.getQueryData<CommunityListQueryData>(key) ?? (await readDeviceCopy(pubkey));
  if (known) {
    const without = ({ list, ...data }: CommunityListQueryData): CommunityListQueryData => ({
      ...data,
      list: applyCommunityListAction(list, { type: 'remove', communityId, removedAt, removedBy }),
    });
    // Stored first, because the user may close the page as soon as the community disappears.
    await saveDeviceCopy(pubkey, without(known));
    queryClient.setQueryData<CommunityListQueryData>(key, (current) => without(current ?? known));
  }
  await purgeCommunityKeyStores(communityId);
}

/** Deletes a community's keys that are stored outside the list. */
export async function purgeCommunityKeyStores(communityId: CommunityId): Promise<void> {
  const store = secretKv(getLocalDb().kv);
  await Promise.all([forgetWriterKeys(store, communityId), forgetHistoryViews(store, communityId)]);
}
