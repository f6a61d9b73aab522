import { syncLog } from '#src/core/debug/sync-log.ts';
import { readDeviceCopy } from './device-copy.ts';
import { getListData, type ListAccess, setListData } from './list-access.ts';

/** Shows the stored list while relays are being queried. */
export async function bootCommunityList(access: ListAccess): Promise<void> {
  if (getListData(access)) return;
  const copy = await readDeviceCopy(access.user.pubkey).catch(() => undefined);
  if (copy) syncLog('list2', `boot from folded cache: ${copy.list.entries.length} entry(ies)`);
  if (copy && !getListData(access)) setListData(access, copy);
}
