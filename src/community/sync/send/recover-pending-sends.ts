// Messages that were on their way when the page was closed, or when the device went offline.
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { deliveryLock } from '#src/core/names/locks.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { getOutboxEntry, isOutboxInFlight, outboxEntriesOf, removeOutboxEntry } from '../outbox/channel-outbox.ts';
import { type ChannelDelivery, resendOutboxEntry } from './channel-delivery.ts';
import { scheduleReadBack } from './read-back.ts';

/** Sends them again. */
export function recoverPendingSends(delivery: ChannelDelivery, viewer: Pubkey): void {
  for (const { rumorId, tags } of outboxEntriesOf(viewer)) {
    if (isExpired(tags)) removeOutboxEntry(rumorId);
    // Another tab may be at it.
    else void ifTabLockIsFree(deliveryLock(rumorId), () => recoverSend(delivery, rumorId));
  }
  scheduleReadBack(delivery.pool, (entry) => resendOutboxEntry(delivery, entry));
}

/** What awaits its read-back is looked for first. */
async function recoverSend(delivery: ChannelDelivery, rumorId: EventId): Promise<void> {
  const entry = getOutboxEntry(rumorId);
  if (entry && entry.verifyAt === undefined && !isOutboxInFlight(rumorId)) await resendOutboxEntry(delivery, entry);
}
