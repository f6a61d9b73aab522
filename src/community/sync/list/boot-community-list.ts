import { syncLog } from '#src/core/debug/sync-log.ts';
import { readDeviceCopy, saveDeviceCopy } from './device-copy.ts';
import { readFragmentSet } from './fragment-set.ts';
import { getListData, type ListAccess, setListData } from './list-access.ts';
import type { CommunityListQueryData } from './types.ts';

/** Shows what the device knows, while the relays are still being asked. */
export async function bootCommunityList(access: ListAccess): Promise<void> {
  if (getListData(access)) return;
  const { pubkey } = access.user;
  const copy = await readDeviceCopy(pubkey).catch(() => undefined);
  const data = copy ?? (await readLocalEvents(access));
  if (!data || getListData(access)) return;
  if (copy) syncLog('list2', `boot from folded cache: ${copy.list.entries.length} entry(ies)`);
  else await saveDeviceCopy(pubkey, data);
  setListData(access, data);
}

async function readLocalEvents({ localEvents = [], user }: ListAccess): Promise<CommunityListQueryData | undefined> {
  const { set } = await readFragmentSet(localEvents, user);
  return set && { event: set.newestEvent, list: set.list };
}
