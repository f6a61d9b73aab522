import { steadyMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onRelaySocketOpen } from '#src/core/relay/relay-pool.ts';
import { outboxEntriesOf, outboxReady } from '../outbox/channel-outbox.ts';
import type { ChannelDelivery } from './channel-delivery.ts';
import { recoverPendingSends } from './recover-pending-sends.ts';

/** Between two tries. The pause grows while nothing gets out: some relays refuse for good. */
const FIRST_PAUSE_MS = 15_000;
const LONGEST_PAUSE_MS = 240_000;
/** Several sockets open at once when a network comes back. */
const SOCKET_WAIT_MS = 1_000;

/** Sends what is still waiting: now, now and then, and whenever a relay or the network is back. */
export function watchPendingSends(delivery: ChannelDelivery, viewer: Pubkey): Release {
  let isOver = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let dueMs = Infinity;
  let pauseMs = FIRST_PAUSE_MS;

  const recoverIn = (ms: number) => {
    if (isOver || steadyMs() + ms >= dueMs) return;
    clearTimeout(timer);
    dueMs = steadyMs() + ms;
    timer = setTimeout(() => void recover(), ms);
  };
  const recover = async () => {
    dueMs = Infinity;
    await outboxReady();
    if (isOver) return;
    const isWaiting = outboxEntriesOf(viewer).length > 0;
    if (isWaiting) recoverPendingSends(delivery, viewer);
    recoverIn(pauseMs);
    pauseMs = isWaiting ? Math.min(pauseMs * 2, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS;
  };
  const onNetwork = () => {
    pauseMs = FIRST_PAUSE_MS;
    recoverIn(0);
  };
  const stopListening = onRelaySocketOpen(() => recoverIn(SOCKET_WAIT_MS));
  globalThis.addEventListener?.('online', onNetwork);
  void recover();
  return () => {
    isOver = true;
    clearTimeout(timer);
    stopListening();
    globalThis.removeEventListener?.('online', onNetwork);
  };
}
