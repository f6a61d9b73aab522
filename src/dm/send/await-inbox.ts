// A recipient without a list of relays for private messages is reached on the sender's own relays. Messages also go
// there while a relay that may have the list doesn't answer. They are sent again when the list is found.
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { AWAITED_INBOXES_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { awaitedInboxesLock } from '#src/core/names/locks.ts';
import { SEAL_KIND } from '#src/core/nostr/kinds.ts';
import { ifTabLockIsFree } from '#src/core/publish/tab-locks.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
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
}

interface StoredMessage extends SentMessage {
  /** On the device clock. */
  readonly sentMs: number;
}

/** A day. If the app is opened later, it looks for the list once more. */
const LONGEST_MS = 86_400_000;

/** By account and event. */
const waiting = new KvPrefixMap<StoredMessage>({ prefix: AWAITED_INBOXES_PREFIX });

/** Call it when the account's own relays have the message. */
export function awaitInbox(self: Pubkey, message: SentMessage): void {
  void waitingReady();
  waiting.set(`${self} ${message.event.id}`, { ...message, sentMs: deviceMs() });
}

/** Looks for the lists until they are found, or until all relays have answered. */
export function watchAwaitedInboxes(delivery: DmDelivery): Release {
  const { self } = delivery;
  const ids = () => waiting.ids().filter((id) => id.startsWith(self));
  const sendAll = async () => {
    for (const id of ids()) await sendIfFound(delivery, id).catch(() => {}); // The device is offline.
  };
  return watchUnsent({
    ready: waitingReady,
    isWaiting: () => ids().length > 0,
    send: () => void ifTabLockIsFree(awaitedInboxesLock(self), sendAll),
  });
}

function waitingReady(): Promise<void> {
  registerExitReset('awaited inboxes', () => waiting.reset());
  return waiting.ready();
}

async function sendIfFound(delivery: DmDelivery, id: string): Promise<void> {
  const { self } = delivery;
  const message = waiting.get(id);
  if (!message) return;
  const { event, reader, rumorId, sentMs } = message;
  const isDeleted = rumorId && (await deletedRumorIds(self, [{ author: self, rumorId }])).size > 0;
  if (isDeleted || isExpired(event.tags, nowSeconds())) return waiting.delete(id);
  const inbox = await delivery.inboxRelaysOf(reader);
  const isDone = inbox && (inbox.length === 0 || (await isTakenBy(inbox, delivery, message)));
  // The clock may have been set back since.
  if (isDone || Math.abs(deviceMs() - sentMs) > LONGEST_MS) waiting.delete(id);
}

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
