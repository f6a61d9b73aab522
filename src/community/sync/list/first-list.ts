// Shows a first list on devices without their own copy.
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { readFragmentSet } from './fragment-set.ts';
import { getListData, type ListAccess, setListData } from './list-access.ts';
import { holdsCommunity } from './live-entries.ts';
import { saveDeviceCopy } from './save-device-copy.ts';

/** Shows the list from the first relay that answers, because others may never do so. */
export async function showFirstList(access: ListAccess, events: readonly Rumor[]): Promise<void> {
  if (getListData(access)) return;
  const { set } = await readFragmentSet(events, access.user);
  if (!set?.complete || getListData(access)) return;
  // If the list lacks this deployment's community, waits for all relays, because the user would otherwise be asked to
  // join it.
  if (CONFIGURED_COMMUNITY_ID && !holdsCommunity(set.list, CONFIGURED_COMMUNITY_ID)) return;
  setListData(access, { event: set.newestEvent, list: set.list });
}

/** Shows the list from its events stored on this device. */
export async function showStoredList(access: ListAccess): Promise<void> {
  const { localEvents = [], user } = access;
  if (getListData(access)) return;
  const { set } = await readFragmentSet(localEvents, user);
  if (!set || getListData(access)) return;
  const data = { event: set.newestEvent, list: set.list };
  await saveDeviceCopy(user.pubkey, data);
  setListData(access, data);
}
