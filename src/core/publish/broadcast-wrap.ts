import { steadyMs, sleep } from '../clock.ts';
import type { LoginMethod } from '../contracts/account.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { elapsedText, syncLog } from '../debug/sync-log.ts';
import { publishTimeoutFor } from './publish-to-relay-set.ts';
import { WrittenIdSet } from '../store/written-id-set.ts';

export interface DeliveryTracker {
  readonly onAccept: (relay: RelayUrl) => void;
  /** Whether acceptance by this relay is sufficient. */
  readonly countsAsDelivered: (relay: RelayUrl) => boolean;
  /** Called without an argument when a relay has the wrap. That can happen after a failure if a relay was slow. */
  readonly onStatus: (status?: 'failed') => void;
}

const LATE_ANSWER_MS = 20_000;
const RESEND_DELAY_MS = 30_000;
/** The refusal is final, so there is no point in trying this relay again. */
const FINAL_REFUSAL = /^(?:pow|blocked|rate-limited|invalid|restricted|mute|error|auth-required):/;

/** Wraps that their author has taken back. They must not be sent to any relay again. */
const retracted = new WrittenIdSet();
let account = new AbortController();

export const cancelResendOf = (wrapId: string): void => void retracted.add(wrapId);

/** Cancels the planned resends when the account logs out or is switched. */
export function cancelResends(): void {
  account.abort();
  account = new AbortController();
}

const EVERY_RELAY_COUNTS = { onAccept: () => {}, countsAsDelivered: () => true };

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
  { countsAsDelivered, onAccept }: Pick<DeliveryTracker, 'onAccept' | 'countsAsDelivered'> = EVERY_RELAY_COUNTS,
): Promise<void> {
  const startMs = steadyMs();
  const timeoutMs = publishTimeoutFor(method);
  const publish = async (relay: RelayUrl) =>
    pool.relay(relay).event(wrap, { signal: AbortSignal.timeout(timeoutMs + LATE_ANSWER_MS) });
  const log = (relay: RelayUrl, outcome: string) =>
    syncLog('send', `wrap ${wrap.id.slice(0, 8)} → ${relay}: ${outcome} in ${elapsedText(startMs)}`);
  const missed: RelayUrl[] = [];
  let isDelivered = false;
  const deadline = setTimeout(() => onStatus('failed'), timeoutMs);

  const answers = relays.map(async (relay) => {
    try {
      await publish(relay);
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      if (!FINAL_REFUSAL.test(reason)) missed.push(relay);
      return log(relay, `FAILED (${reason})`);
    }
    log(relay, 'accepted');
    onAccept(relay);
    if (isDelivered || !countsAsDelivered(relay)) return;
    isDelivered = true;
    clearTimeout(deadline);
    onStatus();
  });
  const { signal } = account;
  const resend = async () => {
    await sleep(RESEND_DELAY_MS, signal);
    if (!signal.aborted && !retracted.has(wrap.id)) await Promise.allSettled(missed.map(publish));
  };
  return Promise.all(answers).then(() => {
    clearTimeout(deadline);
    if (!isDelivered) onStatus('failed');
    else if (missed.length > 0) void resend();
  });
}
