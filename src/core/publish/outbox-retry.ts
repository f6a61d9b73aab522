import { deviceMs, every } from '../clock.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { deliveryLock } from '../names/locks.ts';
import { deliverEvent } from './deliver-event.ts';
import { isDue } from './outbox-record.ts';
import { listOutbox, markOutboxAttemptFailed, readOutboxRecord } from './outbox.ts';
import { ifTabLockIsFree } from './tab-locks.ts';

const PASS_MS = 60_000;

/**
 * Sends what waits in the outbox: now, every minute, and when the device or the person comes back. `timeoutMs` is how
 * long a relay may take to accept an event.
 */
export function startOutboxRetry(nostr: RelayPool, timeoutMs: number): Release {
  let isSending = false;
  let isEnded = false;

  /** One event after another: after a long absence there may be hundreds. */
  const sendDue = async () => {
    if (isSending || globalThis.navigator?.onLine === false) return;
    isSending = true;
    try {
      const nowMs = deviceMs();
      for (const { id } of (await listOutbox()).filter((record) => isDue(record, nowMs))) {
        if (isEnded) return;
        // Whoever sends it already, here or in another tab, also notes what comes of it.
        await ifTabLockIsFree(deliveryLock(id), () => retry(nostr, id, nowMs, timeoutMs));
      }
    } catch (error) {
      console.error('The outbox could not be sent:', error);
    } finally {
      isSending = false;
    }
  };
  const trigger = () => void sendDue();

  globalThis.addEventListener?.('online', trigger);
  globalThis.addEventListener?.('focus', trigger);
  const stopTimer = every(PASS_MS, trigger);
  trigger();
  return () => {
    isEnded = true;
    stopTimer();
    globalThis.removeEventListener?.('online', trigger);
    globalThis.removeEventListener?.('focus', trigger);
  };
}

async function retry(nostr: RelayPool, id: string, nowMs: number, timeoutMs: number): Promise<void> {
  // Another tab may have sent it since the records were listed.
  const record = await readOutboxRecord(id);
  if (!record || !isDue(record, nowMs)) return;
  try {
    const { accepted, rejected } = await deliverEvent(nostr, record.event, record, timeoutMs);
    if (rejected.length === 0) return;
    throw new Error(
      accepted.length > 0 ? `${rejected.length} relay deliveries remain` : 'No requested relay accepted the event',
    );
  } catch (error) {
    await markOutboxAttemptFailed(id, error);
  }
}
