import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Pubkey } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { deviceMs, sleep } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import { createQueue } from '../create-queue.ts';
import { deliveryLock } from '../names/locks.ts';
import { isRelayScopedEvent } from '../store/event-store.ts';
import { isRefusal, relayRejectionText } from '../relay/relay-rejection-text.ts';
import { deliverToFirst } from './deliver-event.ts';
import { isBusy, isFinalRefusal, isObsoleteFor, relayErrorsIn } from './final-refusal.ts';
import { isDue, type OutboxRecord } from './outbox-record.ts';
import {
  changeOutboxRecord,
  deleteOutboxRecord,
  listOutbox,
  markOutboxAttemptFailed,
  passOnOutboxRecord,
  readOutboxRecord,
} from './outbox.ts';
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
/** After a long absence there may be hundreds of events, and relays that don't answer shouldn't hold up the others. */
const MOST_AT_ONCE = 5;

export async function sendOutbox(
  nostr: RelayPool,
  timeoutMs: number,
  end: AbortSignal,
  report: ReportRefused = () => {},
  accounts: readonly Pubkey[] = [],
): Promise<void> {
  // On a full device, records without an account wait, because they may belong to another one.
  const areAssigned = await assignRecords(accounts).then(
    () => true,
    () => false,
  );
  const nowMs = deviceMs();
  // Relays that refuse one event often refuse all, and each with a different reason.
  const reported = new Set<Cause>();
  const reportOnce: ReportDropped = (cause, reason) => {
    if (!reported.has(cause)) report(translate(TEXTS[cause], { reason }));
    reported.add(cause);
  };
  const inTurn = createQueue(MOST_AT_ONCE);
  const send = async ({ id }: OutboxRecord) => {
    if (end.aborted) return;
    // If this or another tab is already sending the event, it also records the outcome.
    await ifTabLockIsFree(deliveryLock(id), () => retry(nostr, id, nowMs, timeoutMs, reportOnce));
  };
  const due = (await listOutbox()).filter((record) => isDue(record, nowMs) && (areAssigned || record.account));
  // The relays of those that have often failed may never answer.
  due.sort((a, b) => a.attempts - b.attempts);
  await Promise.all(due.map((record) => inTurn(() => send(record))));
}

/** Records of older versions name no account. Each goes to the one of these that has signed it. */
async function assignRecords(accounts: readonly Pubkey[]): Promise<void> {
  for (const { account, event, id } of await listOutbox()) {
    if (account || !accounts.includes(event.pubkey as Pubkey)) continue;
    await changeOutboxRecord(id, (record) => ({ ...record, account: event.pubkey as Pubkey }));
  }
}

/**
 * Tries to send all events concurrently, including those that wait after a failure. Used before the device's data is
 * deleted.
 */
export async function sendOutboxNow(nostr: RelayPool, timeoutMs: number): Promise<void> {
  const own = (await listOutbox()).filter((record) => !isOfOtherAccount(record));
  const sending = own.map(({ id }) => withTabLock(deliveryLock(id), () => retry(nostr, id, Infinity, timeoutMs)));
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
  if (record.isTaken) return passOnOutboxRecord(id, new Map(), record.relays);
  try {
    await deliverToFirst(nostr, record.event, record, timeoutMs);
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
  const { event, id, relay } = record;
  const errors = relayErrorsIn(error);
  const refusals = errors.filter(isRefusal);
  const refusedAt = refusedSince(record, refusals);
  const keep = () => markOutboxAttemptFailed(id, error, refusedAt);
  // Messages in a group show their failure themselves, and the user can send them again. Without errors, the account has
  // no relays at the moment.
  if (relay || errors.length === 0) return keep();
  if (errors.every(isObsoleteFor)) return deleteOutboxRecord(id);

  const isLarge = isTooLarge(nostr, event, record, error);
  const longestMs = errors.every(isFinalRefusal) ? LONGEST_REFUSED_MS : LONGEST_HOPE_MS;
  const isRefusedLong = refusals.length > 0 && deviceMs() - (refusedAt ?? Infinity) > longestMs;
  if (!report || !(isLarge || isRefusedLong)) return keep();
  await deleteOutboxRecord(id);
  report(isLarge ? 'tooLarge' : 'refused', relayRejectionText(refusals[0]));
}

/** Relays that don't answer prove nothing. */
function refusedSince({ refusedAt }: OutboxRecord, refusals: readonly Error[]): number | undefined {
  if (refusals.length === 0) return refusedAt;
  return refusals.some(isBusy) ? undefined : (refusedAt ?? deviceMs());
}

/**
 * Relays would learn that both accounts belong to the same person. Without a stored account, only a group's events are
 * held back: their relay accepts them from their author alone.
 */
const isOfOtherAccount = ({ account, event }: OutboxRecord): boolean =>
  account ? account !== getActivePubkey() : isRelayScopedEvent(event) && event.pubkey !== getActivePubkey();
