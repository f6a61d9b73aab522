// The device's own copy of the list: the screens have it before any relay answers, and it holds keys that no relay may
// have taken yet.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { communityListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { isRecord } from '#src/core/shapes.ts';
import { parseCommunityList } from './parse-list.ts';
import { readSealed } from './sealed-values.ts';
import type { CommunityListQueryData } from './types.ts';

/** Fails when there is a copy that can't be opened now. */
export async function readDeviceCopy(pubkey: Pubkey): Promise<CommunityListQueryData | undefined> {
  const value = await readSealed(communityListCacheKey(pubkey));
  const list = isRecord(value) ? parseCommunityList(value.list) : undefined;
  if (!list || !isRecord(value)) return undefined;
  return { list, ...(isRecord(value.event) && { event: value.event as unknown as CommunityListQueryData['event'] }) };
}
