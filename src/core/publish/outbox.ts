// Signed events that no relay has yet. They are stored on the device, so that neither a lost connection nor a reload
// loses what the user has written. As soon as one relay has an event, the others are owed it (`owed-events.ts`). All tabs
// share the outbox and change it under one lock.
import { reasonOf } from '../reason-of.ts';
import { deviceMs } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import { normalizeRelayList } from '../config/relay-url.ts';
import { PublishOutboxConflictError } from '../contracts/errors.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { KvStore } from '../contracts/store.ts';
import { OUTBOX_KEY_PREFIX, outboxKey } from '../names/kv-prefixes.ts';
import { OUTBOX_LOCK } from '../names/locks.ts';
import { DELETION_KIND } from '../nostr/kinds.ts';
import { editionAddress, newerFirst } from '../relay/newest-editions.ts';
import { getLocalDb } from '../store/local-db.ts';
import {
  hasSignature,
  isObsoleteAfter,
  isOutboxRecord,
  outboxSupersedeKey,
  retryDelayMs,
  type OutboxRecord,
} from './outbox-record.ts';
import { loadOwedEvents } from './owe-to-relays.ts';
import { withTabLock } from './tab-locks.ts';

export interface OutboxEnqueueOptions {
  /**
   * Whether this edition also goes to the relays that earlier editions still had to reach, and whether a newer edition
   * that is already waiting also goes to the relays of this one. If false, a waiting newer edition causes a
   * `PublishOutboxConflictError`. Default: true.
   */
  readonly inheritPendingTargets?: boolean;
  /** In milliseconds of the device clock. */
  readonly expiresAt?: number;
}

/**
 * Resolves once the event is stored for one relay, for every relay of a set, or for those that the account writes to.
 */
export async function enqueueOutbox(
  event: NostrEvent,
  relay?: string,
  relays?: readonly string[],
  options: OutboxEnqueueOptions = {},
): Promise<void> {
  if (!hasSignature(event)) return;
  if (relay && relays) throw new Error('Specify either one relay or an explicit relay set');
  const targets = relays && normalizeRelayList(relays);
  if (targets?.length === 0) throw new Error('Cannot queue an explicit publish without a relay destination');
  await withOutboxLock(async () => {
    const { id } = event;
    const stored = await readOutboxRecord(id);
    if (stored && !isExpired(stored)) return addTargets(stored, relay, targets);
    const account = getActivePubkey() ?? undefined;
    await addRecord({ id, event, account, relay, relays: targets, enqueuedAt: deviceMs(), attempts: 0 }, options);
  });
}

/** Oldest first. Expired events are deleted. */
export async function listOutbox(): Promise<OutboxRecord[]> {
  const entries = await kv().list({ prefix: OUTBOX_KEY_PREFIX });
  const records = entries.map(({ value }) => value).filter(isOutboxRecord);
  const expired = records.filter(isExpired);
  // Not awaited, because the caller may hold the lock.
  if (expired.length > 0) void withOutboxLock(() => deleteExpired(expired)).catch(() => {});
  return records
    .filter((record) => !isExpired(record))
    .toSorted((a, b) => a.enqueuedAt - b.enqueuedAt || (a.id < b.id ? -1 : 1));
}

/** Whether any event that this account has signed for publication exists only on this device. */
export const hasUntakenEvents = async (account = getActivePubkey()): Promise<boolean> =>
  (await listOutbox()).some(({ account: owner = account }) => owner === account);

/** Reads the record from storage, so changes by other tabs are included. */
export const readOutboxRecord = async (id: string): Promise<OutboxRecord | undefined> => {
  const value = await kv().get(outboxKey(id));
  return isOutboxRecord(value) ? value : undefined;
};

/**
 * Call it as soon as a relay has the event: it leaves the outbox, and the others are owed it. `answers`: those of the
 * relays that should have it, undefined if a relay wasn't asked. `ownRelays`: those that the account writes to.
 */
export async function passOnOutboxRecord(
  id: string,
  answers: ReadonlyMap<RelayUrl, Promise<void> | undefined>,
  ownRelays?: readonly string[],
): Promise<void> {
  // Before taking the lock, which new events need too: on a slow network, this can take long.
  const { dropOwedEvents, isRelayInUse, keepOwedEvent } = await loadOwedEvents();
  await withOutboxLock(async () => {
    const record = await readOutboxRecord(id);
    const account = getActivePubkey();
    // After a switch of accounts, the former one sends it once more.
    if (!record || (record.account ?? account) !== account) return;
    const { event, expiresAt, relays = [...answers.keys()] } = record;
    // The record may also name relays that only earlier editions had to reach, and that the account has left since.
    const targets = relays.filter((url) => answers.has(url) || isRelayInUse(url, ownRelays));
    const lacking = new Map<string, Promise<void> | undefined>(targets.map((url) => [url, answers.get(url)]));
    if (editionAddress(event)) {
      // Not awaited, because there can be thousands. If an old edition stays, the relays get it before the new one.
      void dropOwedEvents((owed) => lacking.has(owed.relay) && isObsoleteAfter(event, owed.event)).catch(() => {});
    }
    await keepOwedEvent(account, { event, expiresAt, ownRelays }, lacking);
    if (getActivePubkey() === account) await kv().delete(outboxKey(id));
  });
}

export const markOutboxAttemptFailed = (id: string, error: unknown, refusedAt?: number): Promise<void> =>
  changeOutboxRecord(id, (record) => {
    const attempts = record.attempts + 1;
    const nextAttemptAt = deviceMs() + retryDelayMs(attempts);
    return { ...record, attempts, lastError: reasonOf(error), nextAttemptAt, refusedAt };
  });

/** Does nothing if the record was deleted meanwhile. */
export const changeOutboxRecord = (id: string, change: (record: OutboxRecord) => OutboxRecord): Promise<void> =>
  withOutboxLock(async () => {
    const record = await readOutboxRecord(id);
    if (record) await writeRecord(change(record));
  });

export const deleteOutboxRecord = (id: string): Promise<void> => withOutboxLock(() => kv().delete(outboxKey(id)));

/** The event with its signature, as relays require it. The event store keeps none, but what relays still lack has one. */
export async function signedCopyForRetry(event: Omit<NostrEvent, 'sig'> & { readonly sig?: string }) {
  if (hasSignature(event)) return event as NostrEvent;
  const record = await readOutboxRecord(event.id);
  const copy = record?.event ?? (await (await loadOwedEvents()).findOwedEvent(event.id));
  if (!copy) throw new Error('This message can no longer be sent: its signature was not kept.');
  return copy;
}

const kv = (): KvStore => getLocalDb().kv;
const withOutboxLock = <Result>(job: () => Promise<Result>): Promise<Result> => withTabLock(OUTBOX_LOCK, job);
const writeRecord = (record: OutboxRecord): Promise<void> => kv().set(outboxKey(record.id), record);
const isExpired = ({ expiresAt = Infinity }: OutboxRecord): boolean => expiresAt <= deviceMs();

/** Reads each record again, because an event may have been queued again since the list was made. */
async function deleteExpired(records: readonly OutboxRecord[]): Promise<void> {
  for (const { id } of records) {
    const record = await readOutboxRecord(id);
    if (record && isExpired(record)) await kv().delete(outboxKey(id));
  }
}

/** Stores a new event and removes or updates the versions that it supersedes. */
async function addRecord(record: OutboxRecord, options: OutboxEnqueueOptions): Promise<void> {
  const { event, relay, relays } = record;
  const { inheritPendingTargets: inherits = true, expiresAt } = options;
  const key = outboxSupersedeKey(event, relay, relays);
  const siblings = key === undefined ? [] : (await listOutbox()).filter((other) => keyOf(other) === key);
  const [newest] = siblings.toSorted((a, b) => newerFirst(a.event, b.event));
  if (newest && newerFirst(newest.event, event) < 0) {
    if (!inherits) throw new PublishOutboxConflictError();
    await addTargets(newest, relay, relays);
    return;
  }
  const inherited = inherits ? siblings.flatMap((sibling) => sibling.relays ?? []) : [];
  const targets = relays && normalizeRelayList([...relays, ...inherited]);
  await writeRecord({ ...record, relays: targets, expiresAt });
  await verifyRecord(record.id, relay, targets);
  try {
    for (const sibling of siblings) await keepTargets(sibling, (url) => !inherits && !relays?.includes(url));
    if (event.kind === DELETION_KIND) await dropDeleted(event);
  } catch {
    // If an old edition stays, the relays that have the new one refuse it.
  }
}

async function dropDeleted(deletion: NostrEvent): Promise<void> {
  const isDeleted = ({ event }: Pick<OutboxRecord, 'event'>) => isObsoleteAfter(deletion, event);
  // Not awaited, because its code may still be loading.
  void loadOwedEvents()
    .then(({ dropOwedEvents }) => dropOwedEvents(isDeleted))
    .catch(() => {});
  for (const record of await listOutbox()) if (isDeleted(record)) await kv().delete(outboxKey(record.id));
}

const keyOf = ({ event, relay, relays }: OutboxRecord): string | undefined => outboxSupersedeKey(event, relay, relays);

async function addTargets(record: OutboxRecord, relay?: string, relays?: readonly RelayUrl[]): Promise<void> {
  if (relays) {
    const known = record.relay ? [record.relay] : (record.relays ?? []);
    await writeRecord({ ...record, relay: undefined, relays: normalizeRelayList([...known, ...relays]) });
  }
  await verifyRecord(record.id, relay, relays);
}

/** Deletes the record if it has no relay set or none of its relays are kept. */
async function keepTargets(record: OutboxRecord, isKept: (url: RelayUrl) => boolean): Promise<void> {
  const relays = normalizeRelayList(record.relays ?? []).filter(isKept);
  if (relays.length > 0) await writeRecord({ ...record, relay: undefined, relays });
  else await kv().delete(outboxKey(record.id));
}

/** Stores can lose writes silently, and callers tell the user that the event is safe. */
async function verifyRecord(id: string, relay?: string, relays: readonly RelayUrl[] = []): Promise<void> {
  const stored = await readOutboxRecord(id);
  const targets = new Set<string>(stored?.relays ?? (stored?.relay ? [stored.relay] : []));
  const expected = relay ? [relay] : relays;
  if (!stored || !expected.every((url) => targets.has(url))) {
    throw new Error('Publish outbox write could not be verified');
  }
}
