import { sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { type PaidMessage, paymentNotesOf, watchPaymentNotes } from './payment-notes.ts';
import { proofOf, tellOfPayment, type TellOfPayment } from './settle-payment.ts';

export interface OpenConversation {
  readonly has: (message: PaidMessage) => boolean;
  readonly tell: TellOfPayment;
}

const FIRST_PAUSE_MS = 5_000;
const MAX_PAUSE_MS = 300_000;

/**
 * Sends the proofs that an open conversation hasn't received yet, because the page was closed or the wallet was slow.
 * Retries errors at growing intervals, since the conversation may still be loading.
 */
export function watchOwedProofs(pubkey: string, { has, tell }: OpenConversation): Release {
  const notes = paymentNotesOf(pubkey);
  let over = new AbortController();
  const run = async ({ signal }: AbortController) => {
    for (let pauseMs = FIRST_PAUSE_MS; !signal.aborted; pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)) {
      const owed = (await notes.list()).filter((note) => note.state === 'paid' && note.message && proofOf(note));
      if (owed.length === 0) return;
      for (const { id, message } of owed)
        if (message && has(message)) await tellOfPayment(notes, id, tell).catch(() => {});
      await sleep(pauseMs, signal);
    }
  };
  const look = () => {
    over.abort();
    over = new AbortController();
    run(over).catch(() => {}); // A newer run has replaced this one, or the device's secrets are locked.
  };
  look();
  const stop = watchPaymentNotes(pubkey, look);
  return () => {
    stop();
    over.abort();
  };
}
