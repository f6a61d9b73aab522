// The list on a device that has no copy of its own.
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { readFragmentSet } from './fragment-set.ts';
import { getListData, type ListAccess, setListData } from './list-access.ts';
import { holdsCommunity } from './live-entries.ts';
import { saveDeviceCopy } from './save-device-copy.ts';

/** Shows what the first relay holds, since another one may never answer. */
export async function showFirstList(access: ListAccess, events: readonly Rumor[]): Promise<void> {
  if (getListData(access)) return;
  const { set } = await readFragmentSet(events, access.user);
  if (!set?.complete || getListData(access)) return;
  // Who seems to be missing in this deployment's community is led into it, and for that all relays are heard.
  if (CONFIGURED_COMMUNITY_ID && !holdsCommunity(set.list, CONFIGURED_COMMUNITY_ID)) return;
  setListData(access, { event: set.newestEvent, list: set.list });
}

/** Shows what the device has stored of the list's events. */
export async function showStoredList(access: ListAccess): Promise<void> {
  const { localEvents = [], user } = access;
  if (getListData(access)) return;
  const { set } = await readFragmentSet(localEvents, user);
  if (!set || getListData(access)) return;
  const data = { event: set.newestEvent, list: set.list };
  await saveDeviceCopy(user.pubkey, data);
  setListData(access, data);
}
