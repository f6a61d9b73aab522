import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '../list/join-material.ts';
import type { KeyAccess } from './types.ts';

/** With the keys that the account has by now. */
export function communityNow({ entryNow }: Pick<KeyAccess, 'entryNow'>, idHex: CommunityId): Community | undefined {
  const entry = entryNow(idHex);
  return entry && communityFromEntry(entry);
}

/** Puts the community's root, and the older ones, on all devices of the account. */
export async function saveNewRoot({ changeList, entryNow }: KeyAccess, next: Community): Promise<void> {
  const prior = entryNow(next.idHex)?.current;
  await changeList({ type: 'refresh-current', current: joinMaterialFromCommunity(next, { prior }) });
}
