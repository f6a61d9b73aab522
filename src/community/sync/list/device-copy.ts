// The device's own copy of the list: the screens have it before any relay answers, and it holds keys that no relay may
// have taken yet.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { communityListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { communityListLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { isRecord } from '#src/community/protocol/roster/content-values.ts';
import { mergeCommunityLists } from './merge-community-lists.ts';
import { parseCommunityList } from './parse-fragment.ts';
import { readSealed, writeSealed } from './sealed-values.ts';
import type { CommunityListQueryData } from './types.ts';

/** Fails when there is a copy that can't be opened now. */
export async function readDeviceCopy(pubkey: Pubkey): Promise<CommunityListQueryData | undefined> {
  const value = await readSealed(communityListCacheKey(pubkey));
  const list = isRecord(value) ? parseCommunityList(value.list) : undefined;
  if (!list || !isRecord(value)) return undefined;
  return { list, ...(isRecord(value.event) && { event: value.event as unknown as CommunityListQueryData['event'] }) };
}

/** Joins the list to the copy, since another tab may have changed it meanwhile. False when the device didn't keep it. */
export async function saveDeviceCopy(pubkey: Pubkey, { event, list }: CommunityListQueryData): Promise<boolean> {
  try {
    await withTabLock(communityListLock(pubkey), async () => {
      const stored = await readDeviceCopy(pubkey);
      const joined = stored ? mergeCommunityLists(stored.list, list) : list;
      await writeSealed(communityListCacheKey(pubkey), { event: event ?? stored?.event ?? null, list: joined });
    });
    return true;
  } catch {
    return false; // The relays have the list, and what they lack is in the outbox.
  }
}
