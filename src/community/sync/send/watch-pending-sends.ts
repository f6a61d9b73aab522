import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { lazyModule } from '#src/core/waves.ts';
import { outboxEntriesOf, outboxReady } from '../outbox/channel-outbox.ts';
import type { ChannelDelivery } from './channel-delivery.ts';

const loadRecovery = lazyModule('page', () => import('./recover-pending-sends.ts'));

export const watchPendingSends = (delivery: ChannelDelivery, viewer: Pubkey): Release =>
  watchUnsent({
    ready: outboxReady,
    isWaiting: () => outboxEntriesOf(viewer).length > 0,
    send: () =>
      void loadRecovery()
        .then(({ recoverPendingSends }) => recoverPendingSends(delivery, viewer))
        .catch(() => {}), // The next try loads it again.
  });
