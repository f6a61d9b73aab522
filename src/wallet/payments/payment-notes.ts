// The journal of payments. Each payment is noted before anything leaves the device, so that its outcome is found out
// whatever happens meanwhile, and nobody pays twice for the same thing.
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
  /** Payment hash of the invoice, or id of the transaction. The same id means the same payment. */
  id: text,
  rail: oneOf('lightning', 'onchain'),
  /**
   * What it is for; see `zapPurpose` and `invoicePurpose`. While one payment is under way, no other may start for the
   * same purpose.
   */
  purpose: text,
  /** `paid`: the money has arrived, but the proof is still missing or the conversation hasn't been told. */
  state: oneOf('under-way', 'paid', 'done', 'not-paid'),
  sats,
  /** By the device clock. */
  begunMs: number,
  /** When the user pressed "send", by the device clock. */
  askedMs: optional(number),
  comment: text,
  /** The message that it thanks for, if the payer has to tell the conversation. */
  message: optional(paidMessage),
  invoice: optional(text),
  /** Id of the wallet that was asked to pay the invoice; see `walletById`. */
  wallet: optional(text),
  /** Ids of the wallets that were asked to pay the same invoice again while the outcome was unknown. */
  askedAgain: optional(list(text)),
  /** The wallet hasn't been asked yet. If the page closes now, nothing is paid. */
  isHeld: optional(flag),
  preimage: optional(text),
  /** Why it was not paid, in the wallet's words. */
  reason: optional(text),
  /** The signed transaction, in hex. */
  transaction: optional(text),
  /** The coins that it spends (see `coinName`), including those of unconfirmed payments whose change it uses. */
  coins: optional(list(text)),
  /** Whether it is in a block. */
  isMined: optional(flag),
  /** Since when nobody who can be asked knows the payment, by the device clock. */
  untracedMs: optional(number),
  /**
   * The user has said that their wallet shows no such payment. Another one may start, but this one is still being
   * checked.
   */
  isGivenUp: optional(flag),
});

/** The parts of a message that payments need. */
export type PaidMessage = ShapeValue<typeof paidMessage>;
export type PaymentNote = Readonly<ShapeValue<typeof paymentNote>>;

/**
 * No Lightning payment stays under way longer, because its coins are locked for at most 2016 blocks. Nodes keep an
 * unconfirmed transaction for this time, too. Settled payments are also kept, so that every screen can show their
 * outcome.
 */
const LAPSE_MS = 14 * 86_400_000;

/** Whether its outcome is still to be found out, or to be reported to the conversation. */
export const isUnfinished = ({ isMined, rail, state }: PaymentNote): boolean =>
  state === 'under-way' || state === 'paid' || (rail === 'onchain' && state === 'done' && !isMined);

/** Whether it is still unknown if it goes through. */
export const isUndecided = ({ isMined, rail, state, untracedMs }: PaymentNote): boolean =>
  state === 'under-way' || (rail === 'onchain' && state !== 'not-paid' && !isMined && untracedMs !== undefined);

/** Whether its invoice can still be paid. That is possible only once, so offering it again can't pay twice. */
export const isInvoiceOpen = ({ invoice = '' }: PaymentNote): boolean =>
  nowSeconds() < (parseBolt11(invoice).expiresSecs ?? 0);

/** After this time, no explorer relays a transaction any more that it had held back. */
const QUEUE_MS = 3_600_000;

/**
 * Whether no explorer has known the payment for so long that another one may spend its coins. The chain accepts only
 * one of the two.
 */
export const areCoinsFree = ({ isMined, rail, untracedMs = Infinity }: PaymentNote): boolean =>
  rail === 'onchain' && !isMined && deviceMs() - untracedMs >= QUEUE_MS;

/** A payment has no id before it is signed. */
type Spending = Partial<Pick<PaymentNote, 'coins' | 'id'>>;

const buildsOn = ({ coins = [] }: Spending, { id }: Spending): boolean =>
  id !== undefined && coins.some((coin) => coin.startsWith(id));

/** Whether the chain accepts only one of the two payments. */
export const areExclusive = (one: Spending, other: Spending): boolean =>
  one.id !== other.id &&
  one.coins?.some((coin) => other.coins?.includes(coin)) === true &&
  !buildsOn(one, other) &&
  !buildsOn(other, one);

/** Whether a later payment spends its coins. Sending this one again could then displace the other. */
export const isReplaced = (note: PaymentNote, notes: readonly PaymentNote[]): boolean =>
  notes.some((other) => other.state !== 'not-paid' && other.begunMs > note.begunMs && areExclusive(note, other));

/** Whether another payment for the same purpose spends the same coins, so that one of them replaces the other. */
export const hasSubstitute = (note: PaymentNote, notes: readonly PaymentNote[]): boolean =>
  notes.some((other) => other.state !== 'not-paid' && other.purpose === note.purpose && areExclusive(note, other));

export const invoicePurpose = (paymentHash: string): string => `invoice:${paymentHash}`;
export const zapPurpose = (messageId: string): string => `zap:${messageId}`;

/**
 * Finds a payment that makes another one for the same purpose unnecessary. Either its outcome is unknown, unless the
 * chain accepts only one of the two, or it has started since the new one was requested: users may close a busy dialog
 * and ask again.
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

  /** Oldest first. Rejects while the device's secrets are locked. */
  async list(): Promise<readonly PaymentNote[]> {
    const notes = parseList(await this.#store.read()).flatMap((item) => valueOf(paymentNote, item) ?? []);
    return notes.filter(({ begunMs }) => deviceMs() - begunMs < LAPSE_MS);
  }

  /**
   * Call it before anything that can move money, and continue only if it resolves to undefined. Otherwise it resolves
   * to the obstacle: the same payment, unless that has failed, or its rival (`findRival`). Rejects if the device can't
   * store the note.
   */
  async begin(note: PaymentNote): Promise<PaymentNote | undefined> {
    let inTheWay: PaymentNote | undefined;
    await this.#update((notes) => {
      inTheWay = notes.find(({ id, state }) => id === note.id && state !== 'not-paid') ?? findRival(notes, note);
      return inTheWay ? notes : [...notes.filter(({ id }) => id !== note.id), note];
    });
    return inTheWay;
  }

  /** Call it right before sending the request for a held payment. Rejects if the payment is no longer wanted. */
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
      // They may have been deleted together with their account.
      if (!notes.some((note) => note.id === id)) return notes;
      return notes.map((note) => (note.id === id ? { ...note, ...change } : note));
    });
  }

  /** Notifies only about changes by this tab. */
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

/** The notes of an account on this device. */
export function paymentNotesOf(pubkey: string): PaymentNotes {
  let notes = byAccount.get(pubkey);
  if (!notes) {
    notes = new PaymentNotes(sealedText(accountScopedKey(PAYMENTS_KEY, pubkey)), paymentNotesLock(pubkey));
    byAccount.set(pubkey, notes);
  }
  return notes;
}

/** Notifies when a payment of the account has started or changed, in this tab or another. */
export function watchPaymentNotes(pubkey: string, listener: () => void): Release {
  const stopHere = paymentNotesOf(pubkey).subscribe(listener);
  const stopOthers = watchOtherTabsLocal(accountScopedKey(PAYMENTS_KEY, pubkey), listener);
  return () => {
    stopHere();
    stopOthers();
  };
}
