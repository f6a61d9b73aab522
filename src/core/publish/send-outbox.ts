import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { deviceMs, sleep } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import { deliveryLock } from '../names/locks.ts';
import { isRelayScopedEvent } from '../store/event-store.ts';
import { isRefusal, relayRejectionText } from '../relay/relay-rejection-text.ts';
import { deliverEvent } from './deliver-event.ts';
import { areLasting, isFinalRefusal, isMembersOnly, isObsoleteFor, relayErrorsIn } from './final-refusal.ts';
import { isDue, type OutboxRecord } from './outbox-record.ts';
import { deleteOutboxRecord, listOutbox, markOutboxAttemptFailed, readOutboxRecord } from './outbox.ts';
import { ifTabLockIsFree, withTabLock } from './tab-locks.ts';
import { isTooLarge } from './too-large.ts';

/** Tells the user that an event has left the outbox unsent. */
export type ReportRefused = (message: string) => void;

const TEXTS = messageDescriptorMap({
  refused: {
    id: 'outbox.refused',
    defaultMessage: 'Some of your changes were not saved, because your relays refuse them: {reason}',
  },
  tooLarge: {
    id: 'outbox.tooLarge',
    defaultMessage: 'One of your changes was not saved, because it is too large for your relays.',
  },
});
type Cause = keyof typeof TEXTS;
type ReportDropped = (cause: Cause, reason: string) => void;

/** Three days. Until then, an account may still be admitted to its relays. */
const LONGEST_REFUSED_MS = 259_200_000;
/** 30 days, for events that may still be accepted. */
const LONGEST_HOPE_MS = 2_592_000_000;

/** Sends events one after another, because after a long absence there may be hundreds. */
export async function sendOutbox(
  nostr: RelayPool,
  timeoutMs: number,
  end: AbortSignal,
  report: ReportRefused = () => {},
): Promise<void> {
  const nowMs = deviceMs();
  // Relays that refuse one event often refuse all, and each with a different reason.
  const reported = new Set<Cause>();
  const reportOnce: ReportDropped = (cause, reason) => {
    if (!reported.has(cause)) report(translate(TEXTS[cause], { reason }));
    reported.add(cause);
  };
  for (const { id } of (await listOutbox()).filter((record) => isDue(record, nowMs))) {
    if (end.aborted) return;
    // If this or another tab is already sending the event, it also records the outcome.
    await ifTabLockIsFree(deliveryLock(id), () => retry(nostr, id, nowMs, timeoutMs, reportOnce));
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

/** Without `report`, an event that is refused for good stays in the outbox. */
async function retry(
  nostr: RelayPool,
  id: string,
  nowMs: number,
  timeoutMs: number,
  report?: ReportDropped,
): Promise<void> {
  // Another tab may have sent it since the list was made.
  const record = await readOutboxRecord(id);
  if (!record || !isDue(record, nowMs) || isOfOtherAccount(record)) return;
  try {
    const { accepted, errors, rejected } = await deliverEvent(nostr, record.event, record, timeoutMs);
    if (rejected.length === 0) return;
    if (accepted.length === 0) throw new AggregateError(errors, 'No requested relay accepted the event');
    await markOutboxAttemptFailed(id, `${rejected.length} relay deliveries remain`);
  } catch (error) {
    await noteFailure(nostr, record, error, report);
  }
}

/** Keeps the event for another attempt, unless that is useless. */
async function noteFailure(
  nostr: RelayPool,
  record: OutboxRecord,
  error: unknown,
  report?: ReportDropped,
): Promise<void> {
  const { event, id, isTaken, relay } = record;
  const errors = relayErrorsIn(error);
  const refusals = errors.filter(isRefusal);
  const refusedAt = refusedSince(record, refusals);
  const keep = () => markOutboxAttemptFailed(id, error, refusedAt);
  // Messages in a group show their failure themselves, and the user can send them again. Without errors, the account has
  // no relays at the moment.
  if (relay || errors.length === 0) return keep();
  // Another relay has the event, or all have something newer.
  if (errors.every(isTaken ? isFinalRefusal : isObsoleteFor)) return deleteOutboxRecord(id);

  const isLarge = isTooLarge(nostr, event, record, error);
  const longestMs = mayBeAccepted(event, errors) ? LONGEST_HOPE_MS : LONGEST_REFUSED_MS;
  const isRefusedLong = refusals.length > 0 && deviceMs() - (refusedAt ?? Infinity) > longestMs;
  if (!report || isTaken || !(isLarge || isRefusedLong)) return keep();
  await deleteOutboxRecord(id);
  report(isLarge ? 'tooLarge' : 'refused', relayRejectionText(refusals[0]));
}

/**
 * Whether a relay is only down, or accepts certain accounts only. It may then admit this one, or only accept the event
 * from another account on this device.
 */
const mayBeAccepted = ({ pubkey }: NostrEvent, errors: readonly unknown[]): boolean =>
  pubkey !== getActivePubkey() || errors.some((error) => !isRefusal(error) || isMembersOnly(error));

/** Relays that don't answer prove nothing. */
function refusedSince({ refusedAt }: OutboxRecord, refusals: readonly Error[]): number | undefined {
  if (refusals.length === 0) return refusedAt;
  return areLasting(refusals) ? (refusedAt ?? deviceMs()) : undefined;
}

/**
 * A group's relay only accepts events from their author. Sending one from another account would also reveal that both
 * accounts belong to the same person.
 */
const isOfOtherAccount = ({ event }: OutboxRecord): boolean =>
  isRelayScopedEvent(event) && event.pubkey !== getActivePubkey();
