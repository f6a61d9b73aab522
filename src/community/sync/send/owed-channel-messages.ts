import { useEffect } from 'react';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { registerDeletionCheck } from '#src/core/publish/deletion-checks.ts';
import type { OwedMessage } from '#src/core/publish/owed-events.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { getOutboxEntry, outboxReady } from '../outbox/channel-outbox.ts';
import { findDeleted } from '../restore/find-deleted.ts';
import { communityStore, toPlainRumor } from '../store/community-store.ts';

/** Lets events with deleted messages be kept from relays that missed them. */
export function OwedChannelMessages(): null {
  useEffect(() => registerDeletionCheck('channel', wasMessageDeleted), []);
  return null;
}

/** Whether this account or staff have deleted one of the account's own messages, or the account has left the community. */
export async function wasMessageDeleted({ place, rumorId }: OwedMessage): Promise<boolean> {
  const me = getActivePubkey();
  if (!me) return true;
  const idHex = place as CommunityId;
  const [stored] = await communityStore(idHex).query([{ ids: [rumorId] }]);
  if (!stored) {
    // A message that has just been sent may not be stored yet.
    await outboxReady();
    return getOutboxEntry(rumorId as EventId) === undefined;
  }
  const control = await loadFoldedControlState(idHex);
  const community = { idHex, owner: control?.ownerHex ?? me };
  return (await findDeleted({ community, me, ...(control && { control }) }, [toPlainRumor(stored)])).size > 0;
}
