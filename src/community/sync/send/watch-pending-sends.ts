import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { outboxEntriesOf, outboxReady } from '../outbox/channel-outbox.ts';
import type { ChannelDelivery } from './channel-delivery.ts';
import { recoverPendingSends } from './recover-pending-sends.ts';

/** Sends what is still waiting: now, and whenever the device comes back online. */
export function watchPendingSends(delivery: ChannelDelivery, viewer: Pubkey): Release {
  let isOver = false;
  const recover = async () => {
    await outboxReady();
    if (isOver || outboxEntriesOf(viewer).length === 0) return;
    recoverPendingSends(delivery, viewer);
  };
  const recoverQuietly = () => void recover().catch(() => {}); // The next time online, or the next visit, tries again.
  recoverQuietly();
  globalThis.addEventListener?.('online', recoverQuietly);
  return () => {
    isOver = true;
    globalThis.removeEventListener?.('online', recoverQuietly);
  };
}
