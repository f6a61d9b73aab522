import type { RelayPool } from '../contracts/relay.ts';
import { deviceMs, sleep } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import { deliveryLock } from '../names/locks.ts';
import { isRelayScopedEvent } from '../store/event-store.ts';
import { deliverEvent } from './deliver-event.ts';
import { isDue, type OutboxRecord } from './outbox-record.ts';
import { listOutbox, markOutboxAttemptFailed, readOutboxRecord } from './outbox.ts';
import { ifTabLockIsFree, withTabLock } from './tab-locks.ts';

/** One event after another: after a long absence there may be hundreds. */
export async function sendOutbox(nostr: RelayPool, timeoutMs: number, end: AbortSignal): Promise<void> {
  const nowMs = deviceMs();
  for (const { id } of (await listOutbox()).filter((record) => isDue(record, nowMs))) {
    if (end.aborted) return;
    // Whoever sends it already, here or in another tab, also notes what comes of it.
    await ifTabLockIsFree(deliveryLock(id), () => retry(nostr, id, nowMs, timeoutMs));
  }
}

/** Before the device forgets them: tries all events at once, also those that were to wait after a failure. */
export async function sendOutboxNow(nostr: RelayPool, timeoutMs: number): Promise<void> {
  const sending = (await listOutbox()).map(({ id }) =>
    withTabLock(deliveryLock(id), () => retry(nostr, id, Infinity, timeoutMs)),
  );
  await Promise.race([Promise.allSettled(sending), sleep(timeoutMs)]);
}

async function retry(nostr: RelayPool, id: string, nowMs: number, timeoutMs: number): Promise<void> {
  // Another tab may have sent it since the records were listed.
  const record = await readOutboxRecord(id);
  if (!record || !isDue(record, nowMs) || isOfOtherAccount(record)) return;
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

/** The relay of a group takes it only from its author, and would learn that two accounts are one person's. */
const isOfOtherAccount = ({ event }: OutboxRecord): boolean =>
  isRelayScopedEvent(event) && event.pubkey !== getActivePubkey();
