// Delivers a rumor to the relays of all its readers.
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { recordOwnEventId } from '#src/core/store/own-events.ts';
import { isAccountLeft } from '#src/accounts/signers/left-accounts.ts';
import { isSignerSilent } from '#src/accounts/signers/signer-silence.ts';
import { toastUndone } from '#src/community/sync/send/toast-undone.ts';
import { markWrapsOpened } from '../inbox/opened-wraps.ts';
import { giftWrapSeal, sealRumor } from '../protocol/gift-wrap.ts';
import { removeRumors } from '../store/purge-rows.ts';
import { storeOwnRumors } from '../store/store-rows.ts';
import { awaitInbox, findInbox } from './await-inbox.ts';
import { deliverToInbox } from './deliver-to-inbox.ts';
import { getDmOutboxEntry, isOverdue, isQuietChange, patchDmOutboxEntry, removeDmOutboxEntry } from './dm-outbox.ts';
import type { DmDelivery, DmOutboxEntry } from './types.ts';

const sealKey = (rumor: Rumor, reader: string): string => `${rumor.id}:${reader}`;

/**
 * Sends those parts of an entry that haven't been delivered. The account's own devices come last, because their copy
 * shows the message as sent. Never rejects; the outbox has the entry's state.
 */
export async function deliverDm(delivery: DmDelivery, { id, peers, rumors }: DmOutboxEntry): Promise<void> {
  const { self } = delivery;
  const others = peers.filter((peer) => peer !== self);
  try {
    const reached = await deliverInOrder(others, rumors, id, delivery);
    const isMissed = reached.length < others.length;
    if (others.length > 0 && !isMissed) await keepAsSent(self, id, rumors);
    // If only some members of a group have the message, the account's own devices still get their copy.
    const isKept = (!isMissed || reached.length > 0) && (await deliverInOrder([self], rumors, id, delivery)).length > 0;
    if (isMissed || !isKept) throw new Error('Somebody has not got the message');
    if (others.length === 0) await keepAsSent(self, id, rumors);
    removeDmOutboxEntry(id);
  } catch (error) {
    if (isAccountLeft(self)) return; // The next page for this account continues.
    const entry = getDmOutboxEntry(id);
    // Without a seal, nobody has received anything, and only the signer can have failed.
    const isRefused = entry && Object.keys(entry.seals).length === 0 && !isSignerSilent(error);
    if (isRefused && isQuietChange(entry)) return undo(entry, error);
    // The signer was unavailable or refused, or no relay was reachable. The user can try again.
    patchDmOutboxEntry(id, ({ state }) => ({ state: state === 'arrived' ? state : 'failed' }));
  }
}

/** Takes back a reaction, a deletion or an app's update that the user refused to sign. */
async function undo({ id, rumors, viewer }: DmOutboxEntry, reason: unknown): Promise<void> {
  removeDmOutboxEntry(id);
  toastUndone(reason, rumors[0]!);
  // The device stores deletions before they are sent. If this fails, the message stays hidden here.
  await removeRumors(viewer, rumors).catch(() => {});
}

/**
 * Stores a message that the other participants have. It stays in the outbox until the account's own devices have it
 * too.
 */
async function keepAsSent(self: Pubkey, id: EventId, rumors: readonly Rumor[]): Promise<void> {
  const entry = getDmOutboxEntry(id);
  if (!entry) throw new Error('The message was taken back');
  if (isOverdue(entry)) throw new Error('The message has disappeared before anybody could read it');
  patchDmOutboxEntry(id, () => ({ state: 'arrived' }));
  if (!(await storeOwnRumors(self, rumors))) throw new Error('The device could not keep the message');
}

/**
 * Sends the rumors one after another, each only to readers who got the previous ones, and resolves to the readers who
 * got all. So a reader who misses an edit keeps the old message, while for the others it is deleted without waiting.
 */
async function deliverInOrder(
  readers: readonly Pubkey[],
  rumors: readonly Rumor[],
  id: EventId,
  delivery: DmDelivery,
): Promise<readonly Pubkey[]> {
  let reached = readers;
  for (const rumor of rumors) reached = await deliverDm17Rumor(reached, rumor, id, delivery);
  return reached;
}

/** Resolves to the readers who got the rumor. Rejects when the signer fails. */
async function deliverDm17Rumor(
  readers: readonly Pubkey[],
  rumor: Rumor,
  id: EventId,
  delivery: DmDelivery,
): Promise<readonly Pubkey[]> {
  const sending: Promise<boolean>[] = [];
  try {
    for (const reader of readers) {
      const entry = getDmOutboxEntry(id);
      if (!entry) throw new Error('The message was taken back');
      const key = sealKey(rumor, reader);
      if (entry.taken.includes(key)) {
        sending.push(Promise.resolve(true));
        continue;
      }
      // Seals are signed one after another, because a signer may prompt the user for each. The previous ones are sent
      // meanwhile.
      let seal = entry.seals[key];
      if (!seal) {
        const signed = (seal = await sealRumor(rumor, reader, delivery.signer));
        patchDmOutboxEntry(id, ({ seals }) => ({ seals: { ...seals, [key]: signed } }));
      }
      const noteTaken = () => patchDmOutboxEntry(id, ({ taken }) => ({ taken: [...new Set([...taken, key])] }));
      const sent = sendSeal(delivery, seal, rumor.id as EventId, reader, entry, noteTaken);
      sending.push(
        sent.then(
          () => true,
          () => false,
        ),
      );
    }
  } finally {
    await Promise.all(sending);
  }
  const outcomes = await Promise.all(sending);
  return readers.filter((_, at) => outcomes[at]);
}

async function sendSeal(
  delivery: DmDelivery,
  seal: NostrEvent,
  rumorId: EventId,
  reader: Pubkey,
  { firstContact }: DmOutboxEntry,
  noteTaken: () => void,
): Promise<void> {
  const { self } = delivery;
  const isOwnCopy = reader === self;
  const inbox = isOwnCopy ? { relays: [], isCurrent: true } : await findInbox(delivery, reader);
  const wrap = await giftWrapSeal(seal, reader, { firstContact: firstContact && !isOwnCopy });
  if (isOwnCopy) {
    // Relays send the event back, and it must not notify.
    void recordOwnEventId(wrap.id);
    markWrapsOpened(self, [wrap.id], false);
  }
  const onTaken = () => {
    // First, in case the page is closed in between: the outbox doesn't send what is taken.
    if (!inbox.isCurrent) awaitInbox(delivery, { event: seal, reader, rumorId, sentTo: inbox.relays });
    noteTaken();
  };
  await deliverToInbox(delivery, inbox.relays, wrap, onTaken, rumorId);
}
