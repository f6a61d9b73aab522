import { deviceMs } from '#src/core/clock.ts';
import { paymentLock } from '#src/core/names/locks.ts';
import { ifTabLockIsFree, withTabLock } from '#src/core/publish/tab-locks.ts';
import { type Msats, toMsats } from '../amounts.ts';
import { isUnfinished, type PaidMessage, type PaymentNote, type PaymentNotes } from './payment-notes.ts';
import type { InvoiceWallet, PaymentAnswer } from './types.ts';

/** Proof of a Lightning payment, for those who can't ask anybody about it. */
export interface PaymentProof {
  readonly amountMsats: Msats;
  readonly bolt11: string;
  readonly preimage: string;
  readonly comment: string;
}

/** Tells the conversation of a message that its author was paid. */
export type TellOfPayment = (message: PaidMessage, proof: PaymentProof) => Promise<void>;

/** Some wallets have the proof only later, and some never. */
const PROOF_WAIT_MS = 86_400_000;

/**
 * Notes a payment and makes it. Returns the note that is in the way when there is one (`PaymentNotes.begin`); nothing is
 * paid then. Fails only before anything has left.
 */
export async function payInvoice(
  notes: PaymentNotes,
  wallet: InvoiceWallet,
  note: PaymentNote & { readonly invoice: string },
): Promise<PaymentAnswer | PaymentNote> {
  return withTabLock(
    paymentLock(note.id),
    async () => (await notes.begin(note)) ?? settle(notes, note, await wallet.pay(note.invoice)),
  );
}

/** Asks what has become of a noted payment. Nothing while another tab is at it, or when it has been settled since. */
export async function checkPayment(
  notes: PaymentNotes,
  id: string,
  look: (note: PaymentNote) => Promise<PaymentAnswer>,
): Promise<PaymentAnswer | undefined> {
  let answer: PaymentAnswer | undefined;
  await ifTabLockIsFree(paymentLock(id), async () => {
    const note = await findNote(notes, id);
    if (note && isUnfinished(note)) answer = await settle(notes, note, await look(note));
  });
  return answer;
}

/** Hands over the proof of a payment once; what fails is tried again when its conversation is open. */
export function tellOfPayment(notes: PaymentNotes, id: string, tell: TellOfPayment): Promise<void> {
  return withTabLock(paymentLock(id), async () => {
    const note = await findNote(notes, id);
    if (note?.state !== 'paid' || !note.message || !note.invoice || !note.preimage) return;
    const { comment, invoice: bolt11, message, preimage, sats } = note;
    await tell(message, { amountMsats: toMsats(sats), bolt11, comment, preimage });
    await notes.change(id, { state: 'done' });
  });
}

const findNote = async (notes: PaymentNotes, id: string): Promise<PaymentNote | undefined> =>
  (await notes.list()).find((note) => note.id === id);

async function settle(notes: PaymentNotes, note: PaymentNote, answer: PaymentAnswer): Promise<PaymentAnswer> {
  const change = changeBy(note, answer);
  try {
    if (change) await notes.change(note.id, change);
  } catch {
    // The answer holds all the same. Who asks the next time hears it again.
  }
  return answer;
}

function changeBy(
  { begunMs, message, preimage, state }: PaymentNote,
  answer: PaymentAnswer,
): Partial<PaymentNote> | undefined {
  if (answer.status === 'paid')
    return message ? { state: 'paid', preimage: answer.preimage ?? preimage } : { state: 'done' };
  // What was paid stays paid, whatever the wallet says now.
  if (state === 'paid') return preimage || deviceMs() - begunMs < PROOF_WAIT_MS ? undefined : { state: 'done' };
  return answer.status === 'not-paid' ? { state: 'not-paid', reason: answer.reason } : undefined;
}
