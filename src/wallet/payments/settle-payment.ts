import { deviceMs } from '#src/core/clock.ts';
import { paymentLock } from '#src/core/names/locks.ts';
import { ifTabLockIsFree, withTabLock } from '#src/core/publish/tab-locks.ts';
import { type Msats, type Sats, toMsats } from '../amounts.ts';
import { isUnfinished, type PaidMessage, type PaymentNote, type PaymentNotes } from './payment-notes.ts';
import { judgePayment } from './judge-payment.ts';
import type { Finding, InvoiceWallet, PaymentAnswer } from './types.ts';

/** Proof of a Lightning payment, for readers who can't ask anyone about it. */
export interface LightningProof {
  readonly amountMsats: Msats;
  readonly bolt11: string;
  readonly preimage: string;
  readonly comment: string;
}

/** Anyone can look up the transaction. */
export interface OnchainProof {
  readonly txid: string;
  readonly amountSats: Sats;
  readonly comment: string;
}

export type PaymentProof = LightningProof | OnchainProof;

/** Tells the conversation that the author of a message was paid. */
export type SendProof = (message: PaidMessage, proof: PaymentProof) => Promise<void>;

/** Some wallets provide the proof later, and some never. */
const PROOF_WAIT_MS = 86_400_000;

/** The page was closed before the wallet was asked. */
const NOT_ASKED: readonly Finding[] = [{ says: 'refused', reason: '' }];

/**
 * Notes a payment and makes it. If another note is in the way (`PaymentNotes.begin`), nothing is paid and it resolves
 * to that note. Rejects only if nothing has left the device.
 */
export const payInvoice = (
  notes: PaymentNotes,
  wallet: InvoiceWallet,
  note: PaymentNote & { readonly invoice: string },
): Promise<PaymentAnswer | PaymentNote> =>
  makePayment(notes, { ...note, isHeld: true }, () => wallet.pay(note.invoice, () => notes.letGo(note.id)));

/** The same for any kind of payment. `pay` must never reject. */
export const makePayment = (
  notes: PaymentNotes,
  note: PaymentNote,
  pay: () => Promise<readonly Finding[]>,
): Promise<PaymentAnswer | PaymentNote> =>
  withTabLock(
    paymentLock(note.id),
    async () => (await notes.begin(note)) ?? settle(notes, note, judgePayment(await pay())),
  );

/**
 * Asks a wallet to pay the same invoice again while the outcome is unknown. An invoice can be paid only once. Resolves
 * to undefined if the outcome is known by now.
 */
export const payAgain = (notes: PaymentNotes, id: string, wallet: InvoiceWallet): Promise<PaymentAnswer | undefined> =>
  withTabLock(paymentLock(id), async () => {
    const note = await findNote(notes, id);
    if (note?.state !== 'under-way' || !note.invoice) return undefined;
    const askedAgain = [...(note.askedAgain ?? []), wallet.id];
    const findings = await wallet.pay(note.invoice, () => notes.change(id, { askedAgain, isHeld: false }));
    const answer = judgePayment(findings, true);
    // A refusal doesn't tell whether anyone knows the first payment.
    const isUntraced = answer.status === 'unknown' && answer.isTraced === undefined && note.untracedMs !== undefined;
    return settle(notes, note, isUntraced ? { ...answer, isTraced: false } : answer);
  });

/**
 * Finds out what became of a noted payment. Resolves to undefined if another tab is doing that, or if the payment has
 * been settled.
 */
export async function checkPayment(
  notes: PaymentNotes,
  id: string,
  check: (note: PaymentNote) => Promise<readonly Finding[]>,
): Promise<PaymentAnswer | undefined> {
  let answer: PaymentAnswer | undefined;
  await ifTabLockIsFree(paymentLock(id), async () => {
    const note = await findNote(notes, id);
    if (!note || !isUnfinished(note)) return;
    // Explorers are sent a transaction again whenever they don't show it.
    const isRepeated = note.rail === 'onchain' || note.askedAgain !== undefined;
    answer = await settle(notes, note, judgePayment(note.isHeld ? NOT_ASKED : await check(note), isRepeated));
  });
  return answer;
}

/**
 * Passes the proof of a payment to `sendProof`, once. After an error, it is tried again when the conversation is open.
 */
export function deliverProof(notes: PaymentNotes, id: string, sendProof: SendProof): Promise<void> {
  return withTabLock(paymentLock(id), async () => {
    const note = await findNote(notes, id);
    const proof = note && proofOf(note);
    if (note?.state !== 'paid' || !note.message || !proof) return;
    await sendProof(note.message, proof);
    await notes.change(id, { state: 'done' });
  });
}

/** The proof by which others count the payment. Undefined while it is missing. */
export function proofOf({ comment, id, invoice: bolt11, preimage, rail, sats }: PaymentNote): PaymentProof | undefined {
  if (rail === 'onchain') return { txid: id, amountSats: sats, comment };
  return bolt11 && preimage ? { amountMsats: toMsats(sats), bolt11, comment, preimage } : undefined;
}

const findNote = async (notes: PaymentNotes, id: string): Promise<PaymentNote | undefined> =>
  (await notes.list()).find((note) => note.id === id);

async function settle(notes: PaymentNotes, note: PaymentNote, answer: PaymentAnswer): Promise<PaymentAnswer> {
  const change = changeBy(note, answer);
  try {
    if (change) await notes.change(note.id, change);
  } catch {
    // The answer is valid anyway. The next check will get it again.
  }
  return answer;
}

function changeBy(note: PaymentNote, answer: PaymentAnswer): Partial<PaymentNote> | undefined {
  const { begunMs, message, preimage, rail, state, untracedMs } = note;
  const isOnChain = rail === 'onchain';
  if (answer.status === 'paid') {
    if (!isOnChain) return message ? { state: 'paid', preimage: answer.preimage ?? preimage } : { state: 'done' };
    const isDelivered = !message || state === 'done';
    return { state: isDelivered ? 'done' : 'paid', isMined: answer.isMined === true, untracedMs: undefined };
  }
  // A Lightning payment that was paid is final. On chain, another payment can replace it until it is in a block.
  if (state === 'paid' && !isOnChain)
    return preimage || deviceMs() - begunMs < PROOF_WAIT_MS ? undefined : { state: 'done' };
  if (answer.status === 'not-paid') return { state: 'not-paid', reason: answer.reason };
  if (answer.isTraced === undefined) return undefined;
  return { untracedMs: answer.isTraced ? undefined : (untracedMs ?? deviceMs()) };
}
