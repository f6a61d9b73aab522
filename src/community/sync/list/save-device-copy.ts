import type { Pubkey } from '#src/core/contracts/ids.ts';
import { communityListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { communityListLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { readDeviceCopy } from './device-copy.ts';
import { mergeCommunityLists } from './merge-community-lists.ts';
import { writeSealed } from './sealed-values.ts';
import type { CommunityListQueryData } from './types.ts';

/** Merges the list into the stored copy, which another tab may have changed. Resolves to `false` if storing failed. */
export async function saveDeviceCopy(pubkey: Pubkey, { event, list }: CommunityListQueryData): Promise<boolean> {
  try {
    await withTabLock(communityListLock(pubkey), async () => {
      const stored = await readDeviceCopy(pubkey);
      const joined = stored ? mergeCommunityLists(stored.list, list) : list;
      await writeSealed(communityListCacheKey(pubkey), { event: event ?? stored?.event ?? null, list: joined });
    });
    return true;
  } catch {
    return false; // The relays have the list, or get it later.
  }
}
