// From a rumor to the relays of everybody who is to read it.
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { recordOwnEventId } from '#src/core/store/own-events.ts';
import { markWrapsOpened } from '../inbox/opened-wraps.ts';
import { giftWrapSeal, sealRumor } from '../protocol/gift-wrap.ts';
import { storeOwnRumors } from '../store/store-rows.ts';
import { deliverToInbox } from './deliver-to-inbox.ts';
import { getDmOutboxEntry, isOverdue, patchDmOutboxEntry, removeDmOutboxEntry } from './dm-outbox.ts';
import type { DmDelivery, DmOutboxEntry } from './types.ts';

const letterName = (rumor: Rumor, reader: string): string => `${rumor.id}:${reader}`;

/**
 * Sends what of an entry has not arrived. The others come first: the copy that shows the message as sent on the account's
 * own devices leaves when they have it. It never fails; the outbox says what became of the entry.
 */
export async function deliverLetters(delivery: DmDelivery, { id, peers, rumors }: DmOutboxEntry): Promise<void> {
  const { self } = delivery;
  const others = peers.filter((peer) => peer !== self);
  try {
    const reached = await deliverInOrder(others, rumors, id, delivery);
    const isMissed = reached.length < others.length;
    if (others.length > 0 && !isMissed) await keepAsSent(self, id, rumors);
    // What some people of a group have read is no secret from the account's own devices.
    const isKept = (!isMissed || reached.length > 0) && (await deliverInOrder([self], rumors, id, delivery)).length > 0;
    if (isMissed || !isKept) throw new Error('Somebody has not got the message');
    if (others.length === 0) await keepAsSent(self, id, rumors);
    removeDmOutboxEntry(id);
  } catch {
    // A signer that was not there or said no, or relays that nobody reached: the person can try again.
    patchDmOutboxEntry(id, ({ state }) => ({ state: state === 'arrived' ? state : 'failed' }));
  }
}

/** What the others have is stored like what they write. It stays in the outbox until the account's devices have it too. */
async function keepAsSent(self: Pubkey, id: EventId, rumors: readonly Rumor[]): Promise<void> {
  const entry = getDmOutboxEntry(id);
  if (!entry) throw new Error('The message was taken back');
  if (isOverdue(entry)) throw new Error('The message has disappeared before anybody could read it');
  patchDmOutboxEntry(id, () => ({ state: 'arrived' }));
  if (!(await storeOwnRumors(self, rumors))) throw new Error('The device could not keep the message');
}

/**
 * Resolves to who has all of them. Who has not got a changed message keeps the one before it, and the others must not have
 * both for as long as one of them can't be reached.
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

/** Resolves to who has it. Fails when the signer does. */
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
      const name = letterName(rumor, reader);
      if (entry.taken.includes(name)) {
        sending.push(Promise.resolve(true));
        continue;
      }
      // One seal after the other: a signer may ask a person for each. Meanwhile those before are on their way.
      let seal = entry.seals[name];
      if (!seal) {
        const signed = (seal = await sealRumor(rumor, reader, delivery.signer));
        patchDmOutboxEntry(id, ({ seals }) => ({ seals: { ...seals, [name]: signed } }));
      }
      const noteTaken = () => patchDmOutboxEntry(id, ({ taken }) => ({ taken: [...new Set([...taken, name])] }));
      const letter = sendSeal(delivery, seal, reader, entry.firstContact, noteTaken);
      sending.push(
        letter.then(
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
  reader: Pubkey,
  firstContact: boolean,
  noteTaken: () => void,
): Promise<void> {
  const { self } = delivery;
  const isOwnCopy = reader === self;
  const inbox = isOwnCopy ? [] : await delivery.inboxRelaysOf(reader);
  const wrap = await giftWrapSeal(seal, reader, { firstContact: firstContact && !isOwnCopy });
  if (isOwnCopy) {
    // It comes back from the relays, and is no news.
    void recordOwnEventId(wrap.id);
    markWrapsOpened(self, [wrap.id], false);
  }
  await deliverToInbox(delivery, inbox, wrap, noteTaken);
}
