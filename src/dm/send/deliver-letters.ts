// From a rumor to the relays of everybody who is to read it.
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { recordOwnEventId } from '#src/core/store/own-events.ts';
import { markWrapsOpened } from '../inbox/opened-wraps.ts';
import { giftWrapSeal, sealRumor } from '../protocol/gift-wrap.ts';
import { dm17RowOf } from '../protocol/rumor.ts';
import { storeDm17Rows } from '../store/store-rows.ts';
import { deliverToInbox } from './deliver-to-inbox.ts';
import { getDmOutboxEntry, patchDmOutboxEntry, removeDmOutboxEntry } from './dm-outbox.ts';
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
    for (const rumor of rumors) await deliverDm17Rumor(others, rumor, id, delivery);
    if (others.length > 0) await keepAsSent(self, id, rumors);
    for (const rumor of rumors) await deliverDm17Rumor([self], rumor, id, delivery);
    if (others.length === 0) await keepAsSent(self, id, rumors);
    removeDmOutboxEntry(id);
  } catch {
    // A signer that was not there or said no, or relays that nobody reached: the person can try again.
    patchDmOutboxEntry(id, ({ state }) => ({ state: state === 'arrived' ? state : 'failed' }));
  }
}

/** What the others have is stored like what they write. It stays in the outbox until the account's devices have it too. */
async function keepAsSent(self: Pubkey, id: EventId, rumors: readonly Rumor[]): Promise<void> {
  if (!getDmOutboxEntry(id)) throw new Error('The message was taken back');
  patchDmOutboxEntry(id, () => ({ state: 'arrived' }));
  const rows = rumors.flatMap((rumor) => dm17RowOf(rumor, self) ?? []);
  if (!(await storeDm17Rows(self, rows))) throw new Error('The device could not keep the message');
}

/** Fails when somebody does not get it. */
async function deliverDm17Rumor(
  readers: readonly Pubkey[],
  rumor: Rumor,
  id: EventId,
  delivery: DmDelivery,
): Promise<void> {
  const sending: Promise<void>[] = [];
  try {
    for (const reader of readers) {
      const entry = getDmOutboxEntry(id);
      if (!entry) throw new Error('The message was taken back');
      const name = letterName(rumor, reader);
      if (entry.taken.includes(name)) continue;
      // One seal after the other: a signer may ask a person for each. Meanwhile those before are on their way.
      let seal = entry.seals[name];
      if (!seal) {
        const signed = (seal = await sealRumor(rumor, reader, delivery.signer));
        patchDmOutboxEntry(id, ({ seals }) => ({ seals: { ...seals, [name]: signed } }));
      }
      const noteTaken = () => patchDmOutboxEntry(id, ({ taken }) => ({ taken: [...new Set([...taken, name])] }));
      const letter = sendSeal(delivery, seal, reader, entry.firstContact, noteTaken);
      letter.catch(() => {}); // It is heard below, when the last seal is signed.
      sending.push(letter);
    }
  } finally {
    await Promise.allSettled(sending);
  }
  await Promise.all(sending);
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
