// A recipient without a list of relays for private messages is reached on the sender's own relays. Messages also go
// there while a relay that may have the list doesn't answer. They are sent again when the list is found.
import { deviceMs, isClockMeasured, nowSeconds, sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { createQueue } from '#src/core/create-queue.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { groupBy } from '#src/core/group-by.ts';
import { AWAITED_INBOXES_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { awaitedInboxesLock } from '#src/core/names/locks.ts';
import { SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { knownPeerDmRelays } from '#src/accounts/lists/dm-relays/peer-dm-relays.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { giftWrapSeal } from '../protocol/gift-wrap.ts';
import { deletedRumorIds } from '../store/dm-store.ts';
import { deliverToInbox } from './deliver-to-inbox.ts';
import type { DmDelivery } from './types.ts';

interface SentMessage {
  /** A seal gets a new wrap, because readers only request wraps dated within the last days. */
  readonly event: NostrEvent;
  readonly reader: Pubkey;
  readonly rumorId?: EventId;
  /** The reader's relays that it was sent to, according to an earlier list. */
  readonly sentTo?: readonly RelayUrl[];
}

interface StoredMessage extends SentMessage {
  /** On the device clock. */
  readonly sentMs: number;
  /** On the device clock, when the relays that only the reader names were first queried after the two days. */
  readonly askedLateMs?: number;
}

/** Usually enough to find the list. Silent relays can take several times as long. */
const PATIENCE_MS = 1_000;
/**
 * Two days, because a relay may be down for one. After that, relays that only the reader names are queried for one more
 * day, which begins with the next visit. They would otherwise learn from each search that this account is online.
 */
const ASK_READERS_RELAYS_MS = 172_800_000;
/** More than one search, because relays are often slow or busy while the app starts. */
const ASK_LATE_MS = 86_400_000;
/** 30 days. If the app is opened later, it looks for the list once more. */
const LONGEST_MS = 2_592_000_000;
/** Each search can take seconds, and there may be many recipients. */
const MOST_AT_ONCE = 5;

/** By account and event. */
const waiting = new KvPrefixMap<StoredMessage>({ prefix: AWAITED_INBOXES_PREFIX });

interface FoundInbox {
  /** If empty, the message goes to the account's own relays. */
  readonly relays: readonly RelayUrl[];
  /** If false, the relays haven't answered soon, and `awaitInbox` must be called. */
  readonly isCurrent: boolean;
}

/** The relays on which a user wants to receive messages. */
export async function findInbox({ inboxRelaysOf }: DmDelivery, reader: Pubkey): Promise<FoundInbox> {
  const search = inboxRelaysOf(reader).catch(() => undefined);
  const relays = await Promise.race([search, sleep(PATIENCE_MS).then(() => undefined)]);
  return relays ? { relays, isCurrent: true } : { relays: await knownPeerDmRelays(reader), isCurrent: false };
}

/** Call it as soon as a relay has the message. */
export function awaitInbox(delivery: DmDelivery, message: SentMessage): void {
  void waitingReady();
  const id = `${delivery.self} ${message.event.id}`;
  waiting.set(id, { ...message, sentMs: deviceMs() });
  // The search may still be running.
  sendIfFound(delivery, id).catch(() => {});
}

export async function isAwaitingInboxes(self: Pubkey): Promise<boolean> {
  await waitingReady();
  return idsOf(self).length > 0;
}

/**
 * Looks for the lists until they are found, or until all relays have answered. Relays that only a blocked user names
 * aren't queried.
 */
export function watchAwaitedInboxes(delivery: DmDelivery, blocked: ReadonlySet<string>): Release {
  const { self } = delivery;
  const sendAll = async () => {
    const waitingMessages = idsOf(self).map((id) => ({ id, ...waiting.get(id)! }));
    const oldestFirst = waitingMessages.toSorted((a, b) => a.sentMs - b.sentMs);
    const byReader = groupBy(oldestFirst, ({ reader }) => reader);
    const sendInOrder = async (reader: Pubkey, messages: readonly (StoredMessage & { readonly id: string })[]) => {
      // The same for all messages. Otherwise, a newer one could find the list and arrive first.
      const isWriting = !blocked.has(reader) && messages.some(mayAskReadersRelays);
      for (const { id } of messages) await sendIfFound(delivery, id, isWriting);
    };
    const inTurn = createQueue(MOST_AT_ONCE);
    await Promise.allSettled(Array.from(byReader, (ofReader) => inTurn(() => sendInOrder(...ofReader))));
  };
  return watchUnsent({
    ready: waitingReady,
    isWaiting: () => idsOf(self).length > 0,
    send: () => void ifTabLockIsFree(awaitedInboxesLock(self), sendAll),
  });
}

const idsOf = (self: Pubkey): readonly string[] => waiting.ids().filter((id) => id.startsWith(self));

function waitingReady(): Promise<void> {
  registerExitReset('awaited inboxes', () => waiting.reset());
  return waiting.ready();
}

/** Rejects if no relay answers. */
async function sendIfFound(delivery: DmDelivery, id: string, isWriting = true): Promise<void> {
  const { self } = delivery;
  const message = waiting.get(id);
  if (!message) return;
  const { event, reader, rumorId, sentMs, sentTo = [] } = message;
  await relayTimeSettled();
  // With a wrong clock, it may not have expired yet.
  if (isClockMeasured() && isExpired(event.tags, nowSeconds())) return waiting.delete(id);
  // The clock may have been set back since.
  const ageMs = Math.abs(deviceMs() - sentMs);
  const inbox = await delivery.inboxRelaysOf(reader, isWriting);
  // The search can take seconds, in which the user may delete the message.
  const isDeleted = async () => rumorId && (await deletedRumorIds(self, [{ author: self, rumorId }])).size > 0;
  const isDone =
    inbox &&
    (inbox.every((url) => sentTo.includes(url)) || (await isDeleted()) || (await isTakenBy(inbox, delivery, message)));
  if (isDone || ageMs > LONGEST_MS) waiting.delete(id);
  // The user may have logged out meanwhile.
  else if (isWriting && ageMs > ASK_READERS_RELAYS_MS && !message.askedLateMs && waiting.get(id))
    waiting.set(id, { ...message, askedLateMs: deviceMs() });
}

const mayAskReadersRelays = ({ askedLateMs }: StoredMessage): boolean =>
  !askedLateMs || Math.abs(deviceMs() - askedLateMs) < ASK_LATE_MS;

async function isTakenBy(
  inbox: readonly RelayUrl[],
  delivery: DmDelivery,
  { event, reader, rumorId }: SentMessage,
): Promise<boolean> {
  const sent = event.kind === SEAL_KIND ? await giftWrapSeal(event, reader) : event;
  return deliverToInbox({ ...delivery, ownRelays: [] }, inbox, sent, () => {}, rumorId).then(
    () => true,
    () => false,
  );
}
