import { sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { type PaidMessage, paymentNotesOf, watchPaymentNotes } from './payment-notes.ts';
import { deliverProof, proofOf, type SendProof } from './settle-payment.ts';

export interface OpenConversation {
  readonly has: (message: PaidMessage) => boolean;
  readonly sendProof: SendProof;
}

const FIRST_PAUSE_MS = 5_000;
const MAX_PAUSE_MS = 300_000;

/**
 * Sends the proofs that an open conversation hasn't received yet, because the page was closed or the wallet was slow.
 * Retries errors at growing intervals, since the conversation may still be loading.
 */
export function watchOwedProofs(pubkey: string, { has, sendProof }: OpenConversation): Release {
  const notes = paymentNotesOf(pubkey);
  let controller = new AbortController();
  const run = async ({ signal }: AbortController) => {
    for (let pauseMs = FIRST_PAUSE_MS; !signal.aborted; pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)) {
      const owed = (await notes.list()).filter((note) => note.state === 'paid' && note.message && proofOf(note));
      if (owed.length === 0) return;
      for (const { id, message } of owed)
        if (message && has(message)) await deliverProof(notes, id, sendProof).catch(() => {});
      await sleep(pauseMs, signal);
    }
  };
  const restart = () => {
    controller.abort();
    controller = new AbortController();
    run(controller).catch(() => {}); // A newer run has replaced this one, or the device's secrets are locked.
  };
  restart();
  const stop = watchPaymentNotes(pubkey, restart);
  return () => {
    stop();
    controller.abort();
  };
}
