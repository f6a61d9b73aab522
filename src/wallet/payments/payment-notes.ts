// The journal of payments. Each one is noted before anything leaves the device, so that whatever happens meanwhile,
// somebody asks what has become of it, and nobody pays twice for the same thing.
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { watchOtherTabsLocal } from '#src/core/local-storage.ts';
import { paymentNotesLock } from '#src/core/names/locks.ts';
import { accountScopedKey, PAYMENTS_KEY } from '#src/core/names/storage-keys.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import {
  flag,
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
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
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
  /** When the person pressed "send", by the same clock. */
  askedMs: optional(number),
  comment: text,
  /** The message that it thanks for, where the payer tells the conversation of it. */
  message: optional(paidMessage),
  invoice: optional(text),
  /** Who was asked to pay the invoice, see `walletById`. */
  wallet: optional(text),
  /** Who was asked to pay the same invoice once more, while nobody knew what had become of it. */
  askedAgain: optional(list(text)),
  /** The wallet has not been asked yet: if the page closes now, nothing is paid. */
  isHeld: optional(flag),
  preimage: optional(text),
  /** Why it was not paid, in the wallet's words. */
  reason: optional(text),
  /** The signed transaction, in hex. */
  transaction: optional(text),
  /** What it spends (see `coinName`), and what the payments spend whose change it builds on while no block has them. */
  coins: optional(list(text)),
  /** A block has it. */
  isMined: optional(flag),
  /** Since when nobody who can be asked knows of it, by the device's clock. */
  untracedMs: optional(number),
  /** The person has said that their wallet shows no such payment. Another may begin, and this one is followed on. */
  isGivenUp: optional(flag),
});

/** A message as far as a payment for it needs it. */
export type PaidMessage = ShapeValue<typeof paidMessage>;
export type PaymentNote = Readonly<ShapeValue<typeof paymentNote>>;

/**
 * No Lightning payment stays under way for longer: its coins are locked for at most 2016 blocks. As long nodes keep a
 * transaction that no block takes. Settled ones are kept too, so that every screen can tell what has become of them.
 */
const LAPSE_MS = 14 * 86_400_000;

/** Somebody still has to ask what has become of it, or to tell of it. */
export const isUnfinished = ({ isMined, rail, state }: PaymentNote): boolean =>
  state === 'under-way' || state === 'paid' || (rail === 'onchain' && state === 'done' && !isMined);

/** Nobody knows yet whether it goes through. */
export const isUndecided = ({ isMined, rail, state, untracedMs }: PaymentNote): boolean =>
  state === 'under-way' || (rail === 'onchain' && state !== 'not-paid' && !isMined && untracedMs !== undefined);

/** Its invoice can still be paid, and only once: whoever offers it again pays nothing twice. */
export const isInvoiceOpen = ({ invoice = '' }: PaymentNote): boolean =>
  nowSeconds() < (parseBolt11(invoice).expiresSecs ?? 0);

/** So much later nobody passes on any more what they have kept to themselves. */
const QUEUE_MS = 3_600_000;

/** No explorer has had it for so long that another payment may spend its coins. The chain takes only one of the two. */
export const areCoinsFree = ({ isMined, rail, untracedMs = Infinity }: PaymentNote): boolean =>
  rail === 'onchain' && !isMined && deviceMs() - untracedMs >= QUEUE_MS;

/** A payment has no id before it is signed. */
type Spending = Partial<Pick<PaymentNote, 'coins' | 'id'>>;

const buildsOn = ({ coins = [] }: Spending, { id }: Spending): boolean =>
  id !== undefined && coins.some((coin) => coin.startsWith(id));

/** Whether the chain takes only one of two payments. */
export const areExclusive = (one: Spending, other: Spending): boolean =>
  one.id !== other.id &&
  one.coins?.some((coin) => other.coins?.includes(coin)) === true &&
  !buildsOn(one, other) &&
  !buildsOn(other, one);

/** A later payment spends its coins. If this one was sent again, it could push out the other. */
export const isReplaced = (note: PaymentNote, notes: readonly PaymentNote[]): boolean =>
  notes.some((other) => other.state !== 'not-paid' && other.begunMs > note.begunMs && areExclusive(note, other));

/** Another payment for the same purpose has taken its place, or it was to take the place of that one. */
export const hasSubstitute = (note: PaymentNote, notes: readonly PaymentNote[]): boolean =>
  notes.some((other) => other.state !== 'not-paid' && other.purpose === note.purpose && areExclusive(note, other));

export const invoicePurpose = (paymentHash: string): string => `invoice:${paymentHash}`;
export const zapPurpose = (messageId: string): string => `zap:${messageId}`;

/**
 * What makes another payment for the same purpose needless: one that nobody knows the end of, unless only one of the two
 * can go through, or one that has begun since this one was asked for. Who closes a dialog while it is busy may ask again.
 */
export const findRival = (
  notes: readonly PaymentNote[],
  payment: Spending & Pick<PaymentNote, 'askedMs' | 'purpose'>,
): PaymentNote | undefined => {
  const { askedMs = Infinity, purpose } = payment;
  return notes.find((note) => {
    if (note.purpose !== purpose || note.state === 'not-paid') return false;
    if (areCoinsFree(note) && areExclusive(note, payment)) return false;
    return (isUndecided(note) && !note.isGivenUp) || note.begunMs >= askedMs;
  });
};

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
   * the way: the same payment, unless that has failed, or its rival (`findRival`). Fails when the device can't keep the
   * note.
   */
  async begin(note: PaymentNote): Promise<PaymentNote | undefined> {
    let inTheWay: PaymentNote | undefined;
    await this.#update((notes) => {
      inTheWay = notes.find(({ id, state }) => id === note.id && state !== 'not-paid') ?? findRival(notes, note);
      return inTheWay ? notes : [...notes.filter(({ id }) => id !== note.id), note];
    });
    return inTheWay;
  }

  /** Comes right before the request for a held payment leaves. Fails when somebody has given the payment up. */
  async letGo(id: string): Promise<void> {
    let isLate = true;
    await this.#update((notes) =>
      notes.map((note) => {
        if (note.id !== id || !note.isHeld || note.state !== 'under-way') return note;
        isLate = false;
        return { ...note, isHeld: false };
      }),
    );
    if (isLate) throw new Error('');
  }

  change(id: string, change: Partial<PaymentNote>): Promise<void> {
    return this.#update((notes) => {
      // They may have left the device with their account.
      if (!notes.some((note) => note.id === id)) return notes;
      return notes.map((note) => (note.id === id ? { ...note, ...change } : note));
    });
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
