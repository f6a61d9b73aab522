import { steadyMs } from '../clock.ts';
import type { LoginMethod } from '../contracts/account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { elapsedText, syncLog } from '../debug/sync-log.ts';
import { oweToRelays } from './owe-to-relays.ts';
import type { OwedMessage } from './owed-events.ts';
import { publishTimeoutFor } from './publish-timeout.ts';

export interface DeliveryTracker {
  readonly onAccept: (relay: RelayUrl) => void;
  /** Whether acceptance by this relay is sufficient. */
  readonly countsAsDelivered: (relay: RelayUrl) => boolean;
  /** Called without an argument when a relay has the wrap. That can happen after a failure if a relay was slow. */
  readonly onStatus: (status?: 'failed') => void;
  readonly message?: OwedMessage;
}

const LATE_ANSWER_MS = 20_000;

/**
 * Sends a wrap to all relays concurrently, even before this function returns, and reports the outcome to `onStatus`.
 * The promise settles when all relays have answered or timed out.
 */
export function broadcastWrap(
  pool: Pick<RelayPool, 'relay'>,
  relays: readonly RelayUrl[],
  wrap: NostrEvent,
  method: LoginMethod,
  onStatus: DeliveryTracker['onStatus'],
  { countsAsDelivered, message, onAccept }: Omit<DeliveryTracker, 'onStatus'>,
): Promise<void> {
  const startMs = steadyMs();
  const timeoutMs = publishTimeoutFor(method);
  const publish = async (relay: RelayUrl) =>
    pool.relay(relay).event(wrap, { signal: AbortSignal.timeout(timeoutMs + LATE_ANSWER_MS) });
  const log = (relay: RelayUrl, outcome: string) =>
    syncLog('send', `wrap ${wrap.id.slice(0, 8)} → ${relay}: ${outcome} in ${elapsedText(startMs)}`);
  let isDelivered = false;
  const deadline = setTimeout(() => onStatus('failed'), timeoutMs);

  const sending = relays.map(publish);
  const answers = relays.map(async (relay, index) => {
    try {
      await sending[index];
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      return log(relay, `FAILED (${reason})`);
    }
    log(relay, 'accepted');
    onAccept(relay);
    if (isDelivered || !countsAsDelivered(relay)) return;
    isDelivered = true;
    clearTimeout(deadline);
    onStatus();
    oweToRelays(wrap, relays, sending, message);
  });
  return Promise.all(answers).then(() => {
    clearTimeout(deadline);
    if (!isDelivered) onStatus('failed');
  });
}
