// The device's copy of the list. It is shown before any relay answers, and can contain keys that no relay has accepted
// yet.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { communityListCacheKey } from '#src/core/names/kv-prefixes.ts';
import { isRecord } from '#src/core/shapes.ts';
import { parseCommunityList } from './parse-list.ts';
import { readSealed } from './sealed-values.ts';
import type { CommunityListQueryData } from './types.ts';

/** Rejects if there is a copy that can't be decrypted at the moment. */
export async function readDeviceCopy(pubkey: Pubkey): Promise<CommunityListQueryData | undefined> {
  const value = await readSealed(communityListCacheKey(pubkey));
  const list = isRecord(value) ? parseCommunityList(value.list) : undefined;
  if (!list || !isRecord(value)) return undefined;
  return { list, ...(isRecord(value.event) && { event: value.event as unknown as CommunityListQueryData['event'] }) };
}
