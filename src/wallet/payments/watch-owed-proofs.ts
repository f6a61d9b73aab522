import type { Release } from '#src/core/contracts/release.ts';
import { type PaidMessage, paymentNotesOf, watchPaymentNotes } from './payment-notes.ts';
import { tellOfPayment, type TellOfPayment } from './settle-payment.ts';

export interface OpenConversation {
  readonly has: (message: PaidMessage) => boolean;
  readonly tell: TellOfPayment;
}

/** Hands over the proofs that an open conversation has not got yet, because the page was closed or the wallet was slow. */
export function watchOwedProofs(pubkey: string, { has, tell }: OpenConversation): Release {
  const notes = paymentNotesOf(pubkey);
  const handOver = async () => {
    for (const { id, message, preimage, state } of await notes.list()) {
      if (state === 'paid' && preimage && message && has(message)) await tellOfPayment(notes, id, tell);
    }
  };
  // What fails is tried again with the next change, and when the conversation opens the next time.
  const look = () => void handOver().catch(() => {});
  look();
  return watchPaymentNotes(pubkey, look);
}
