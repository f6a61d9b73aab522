import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { lazyModule } from '#src/core/waves.ts';
import {
  channelDeliveries,
  getOutboxEntry,
  onOutboxEntries,
  outboxEntriesOf,
  outboxReady,
} from '../outbox/channel-outbox.ts';
import type { ChannelDelivery } from './channel-delivery.ts';

const loadRecovery = lazyModule('page', () => import('./recover-pending-sends.ts'));

/** Makes sure that the user's messages are sent, even if the tab that was sending them closes. */
export function watchPendingSends(delivery: ChannelDelivery, viewer: Pubkey): Release {
  const takeOver = async (rumorId: EventId) => {
    const { goOnWithSend } = await loadRecovery();
    await goOnWithSend(delivery, rumorId);
  };
  const followOtherTabs = () => {
    channelDeliveries.endUnless((id) => getOutboxEntry(id as EventId) !== undefined);
    for (const { rumorId, state } of outboxEntriesOf(viewer)) {
      // Failed messages are retried regularly.
      if (state === 'failed' || channelDeliveries.isHere(rumorId)) continue;
      void channelDeliveries.whenFree(rumorId, () => takeOver(rumorId)).catch(() => {}); // Also retried regularly.
    }
  };
  const releases = [
    watchUnsent({
      ready: outboxReady,
      isWaiting: () => outboxEntriesOf(viewer).length > 0,
      send: () =>
        void loadRecovery()
          .then(({ recoverPendingSends }) => recoverPendingSends(delivery, viewer))
          .catch(() => {}), // The next attempt loads it again.
    }),
    onOutboxEntries(followOtherTabs),
  ];
  followOtherTabs();
  return () => {
    for (const release of releases) release();
  };
}
