import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { outboxEntriesOf, outboxReady } from '../outbox/channel-outbox.ts';
import type { ChannelDelivery } from './channel-delivery.ts';
import { recoverPendingSends } from './recover-pending-sends.ts';

export const watchPendingSends = (delivery: ChannelDelivery, viewer: Pubkey): Release =>
  watchUnsent({
    ready: outboxReady,
    isWaiting: () => outboxEntriesOf(viewer).length > 0,
    send: () => recoverPendingSends(delivery, viewer),
  });
