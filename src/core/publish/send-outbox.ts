import type { RelayPool } from '../contracts/relay.ts';
import { deviceMs, sleep } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import { deliveryLock } from '../names/locks.ts';
import { isRelayScopedEvent } from '../store/event-store.ts';
import { deliverEvent } from './deliver-event.ts';
import { isDue, type OutboxRecord } from './outbox-record.ts';
import { deleteOutboxRecord, listOutbox, markOutboxAttemptFailed, readOutboxRecord } from './outbox.ts';
import { ifTabLockIsFree, withTabLock } from './tab-locks.ts';
import { isTooLarge } from './too-large.ts';

/** Sends events one after another, because after a long absence there may be hundreds. */
export async function sendOutbox(nostr: RelayPool, timeoutMs: number, end: AbortSignal): Promise<void> {
  const nowMs = deviceMs();
  for (const { id } of (await listOutbox()).filter((record) => isDue(record, nowMs))) {
    if (end.aborted) return;
    // If this or another tab is already sending the event, it also records the outcome.
    await ifTabLockIsFree(deliveryLock(id), () => retry(nostr, id, nowMs, timeoutMs));
  }
}

/**
 * Tries to send all events concurrently, including those that wait after a failure. Used before the device's data is
 * deleted.
 */
export async function sendOutboxNow(nostr: RelayPool, timeoutMs: number): Promise<void> {
  const sending = (await listOutbox()).map(({ id }) =>
    withTabLock(deliveryLock(id), () => retry(nostr, id, Infinity, timeoutMs)),
  );
  await Promise.race([Promise.allSettled(sending), sleep(timeoutMs)]);
}

async function retry(nostr: RelayPool, id: string, nowMs: number, timeoutMs: number): Promise<void> {
  // Another tab may have sent it since the list was made.
  const record = await readOutboxRecord(id);
  if (!record || !isDue(record, nowMs) || isOfOtherAccount(record)) return;
  try {
    const { accepted, rejected } = await deliverEvent(nostr, record.event, record, timeoutMs);
    if (rejected.length === 0) return;
    // It was stored while the device was offline, or by an older version.
    if (accepted.length === 0 && !record.isTaken && isTooLarge(nostr, record.event, record)) {
      await deleteOutboxRecord(id);
      return;
    }
    throw new Error(
      accepted.length > 0 ? `${rejected.length} relay deliveries remain` : 'No requested relay accepted the event',
    );
  } catch (error) {
    await markOutboxAttemptFailed(id, error);
  }
}

/**
 * A group's relay only accepts events from their author. Sending one from another account would also reveal that both
 * accounts belong to the same person.
 */
const isOfOtherAccount = ({ event }: OutboxRecord): boolean =>
  isRelayScopedEvent(event) && event.pubkey !== getActivePubkey();
