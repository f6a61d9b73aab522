// The journal of payments. Each one is noted before anything leaves the device, so that whatever happens meanwhile,
// somebody asks what has become of it, and nobody pays twice for the same thing.
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { watchOtherTabsLocal } from '#src/core/local-storage.ts';
import { paymentNotesLock } from '#src/core/names/locks.ts';
import { accountScopedKey, PAYMENTS_KEY } from '#src/core/names/storage-keys.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import {
  list,
  number,
  object,
  oneOf,
  optional,
  type Shape,
  type ShapeValue,
  text,
  valueOf,
  WRONG,
} from '#src/core/shapes.ts';
import { parseSats, type Sats } from '../amounts.ts';
import { parseList, type SealedText, sealedText } from '../sealed-text.ts';

const sats: Shape<Sats> = (input) => parseSats(input) ?? WRONG;
const paidMessage = object({ id: text, kind: number, pubkey: text, tags: list(list(text)) });

const paymentNote = object({
  /** The payment hash of an invoice, or the id of a transaction: what has the same is the same payment. */
  id: text,
  rail: oneOf('lightning', 'onchain'),
  /** What it is for, see `zapPurpose` and `invoicePurpose`. While one payment for it is under way, no other may begin. */
  purpose: text,
  /** `paid`: the money has arrived, and its proof is still to be found, or to be told to the conversation. */
  state: oneOf('under-way', 'paid', 'done', 'not-paid'),
  sats,
  /** By the device's clock. */
  begunMs: number,
  comment: text,
  /** The message that it thanks for, where the payer tells the conversation of it. */
  message: optional(paidMessage),
  invoice: optional(text),
  /** Who was asked to pay the invoice: the public key of a wallet service, or `BROWSER_WALLET`. */
  wallet: optional(text),
  preimage: optional(text),
  /** Why it was not paid, in the wallet's words. */
  reason: optional(text),
  /** The signed transaction, in hex. */
  transaction: optional(text),
});

/** A message as far as a payment for it needs it. */
export type PaidMessage = ShapeValue<typeof paidMessage>;
export type PaymentNote = Readonly<ShapeValue<typeof paymentNote>>;

/**
 * No Lightning payment stays under way for longer: its coins are locked for at most 2016 blocks. Settled ones are kept as
 * long, so that every screen can tell what has become of them.
 */
const LAPSE_MS = 14 * 86_400_000;

/** Somebody still has to ask what has become of it, or to tell of it. */
export const isUnfinished = ({ state }: PaymentNote): boolean => state === 'under-way' || state === 'paid';

export const invoicePurpose = (paymentHash: string): string => `invoice:${paymentHash}`;
export const zapPurpose = (messageId: string): string => `zap:${messageId}`;

export class PaymentNotes {
  readonly #store: SealedText;
  readonly #lock: string;
  readonly #listeners = new Listeners();

  constructor(store: SealedText, lock: string) {
    this.#store = store;
    this.#lock = lock;
  }

  /** The oldest first. Fails while the device's secrets are locked. */
  async list(): Promise<readonly PaymentNote[]> {
    const notes = parseList(await this.#store.read()).flatMap((item) => valueOf(paymentNote, item) ?? []);
    return notes.filter(({ begunMs }) => deviceMs() - begunMs < LAPSE_MS);
  }

  /**
   * Comes before whatever could move money, which may leave only when this returns nothing. Otherwise it returns what is in
   * the way: the same payment, unless that has failed, or one for the same purpose that is still under way. Fails when the
   * device can't keep the note.
   */
  async begin(note: PaymentNote): Promise<PaymentNote | undefined> {
    let inTheWay: PaymentNote | undefined;
    await this.#update((notes) => {
      inTheWay = notes.find(({ id, purpose, state }) =>
        id === note.id ? state !== 'not-paid' : purpose === note.purpose && state === 'under-way',
      );
      return inTheWay ? notes : [...notes.filter(({ id }) => id !== note.id), note];
    });
    return inTheWay;
  }

  change(id: string, change: Partial<PaymentNote>): Promise<void> {
    return this.#update((notes) => notes.map((note) => (note.id === id ? { ...note, ...change } : note)));
  }

  /** Hears of changes by this tab. */
  subscribe(listener: () => void): Release {
    return this.#listeners.subscribe(listener);
  }

  async #update(change: (notes: readonly PaymentNote[]) => readonly PaymentNote[]): Promise<void> {
    await withTabLock(this.#lock, async () => {
      const notes = await this.list();
      const changed = change(notes);
      if (changed !== notes) await this.#store.write(JSON.stringify(changed));
    });
    this.#listeners.notify();
  }
}

const byAccount = new Map<string, PaymentNotes>();

/** Those of an account on this device. */
export function paymentNotesOf(pubkey: string): PaymentNotes {
  let notes = byAccount.get(pubkey);
  if (!notes) {
    notes = new PaymentNotes(sealedText(accountScopedKey(PAYMENTS_KEY, pubkey)), paymentNotesLock(pubkey));
    byAccount.set(pubkey, notes);
  }
  return notes;
}

/** Calls back when a payment of the account has begun or changed, here or in another tab. */
export function watchPaymentNotes(pubkey: string, listener: () => void): Release {
  const stopHere = paymentNotesOf(pubkey).subscribe(listener);
  const stopOthers = watchOtherTabsLocal(accountScopedKey(PAYMENTS_KEY, pubkey), listener);
  return () => {
    stopHere();
    stopOthers();
  };
}
