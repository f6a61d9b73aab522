import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { readDeviceCopy, saveDeviceCopy } from './device-copy.ts';
import { readFragmentSet } from './fragment-set.ts';
import { getListData, type ListAccess, setListData } from './list-access.ts';
import { holdsCommunity } from './live-entries.ts';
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

/** On a new device: shows what the first relay holds, since another one may never answer. */
export async function showFirstList(access: ListAccess, events: readonly Rumor[]): Promise<void> {
  if (getListData(access)) return;
  const { set } = await readFragmentSet(events, access.user);
  if (!set?.complete || getListData(access)) return;
  // Who seems to be missing in this deployment's community is led into it, and for that all relays are heard.
  if (CONFIGURED_COMMUNITY_ID && !holdsCommunity(set.list, CONFIGURED_COMMUNITY_ID)) return;
  setListData(access, { event: set.newestEvent, list: set.list });
}

async function readLocalEvents({ localEvents = [], user }: ListAccess): Promise<CommunityListQueryData | undefined> {
  const { set } = await readFragmentSet(localEvents, user);
  return set && { event: set.newestEvent, list: set.list };
}
