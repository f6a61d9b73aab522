import { getEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { lazyModule } from '#src/core/waves.ts';
import { loadConnections } from '../connections/wallet-connections.ts';
import { payingWallet, walletById } from '../connections/wallets.ts';
import {
  hasSubstitute,
  isReplaced,
  isUnfinished,
  type PaymentNote,
  paymentNotesOf,
  watchPaymentNotes,
} from './payment-notes.ts';
import { toastOutcome } from './payment-toasts.ts';
import { checkPayment, payAgain } from './settle-payment.ts';
import type { Finding, PaymentAnswer } from './types.ts';

const FIRST_PAUSE_MS = 5_000;
const MAX_PAUSE_MS = 300_000;

/** For a wallet that has been disconnected since. */
const GONE: readonly Finding[] = [{ says: 'no trace' }];

const loadBroadcast = lazyModule('elsewhere', () => import('../bitcoin/broadcast.ts'));

/**
 * Asks the wallets or explorers what became of a payment. Resolves to undefined if `checkPayment` does, or if the
 * payment has failed only because another one for the same purpose has replaced it.
 */
export async function askAboutPayment(pubkey: Pubkey, id: string): Promise<PaymentAnswer | undefined> {
  const notes = paymentNotesOf(pubkey);
  const answer = await checkPayment(notes, id, async (note) => {
    const { askedAgain = [], invoice = '', rail, wallet } = note;
    if (rail === 'onchain') {
      const { followPayment } = await loadBroadcast();
      return followPayment(getEsploraApis(pubkey), note, isReplaced(note, await notes.list()));
    }
    const connections = await loadConnections(pubkey);
    const asked = [...new Set([wallet, ...askedAgain])].map((each) => walletById(connections, each));
    const answers = await Promise.all(asked.map(async (each) => each?.check(invoice) ?? GONE));
    return answers.flat();
  });
  if (answer?.status !== 'not-paid') return answer;
  const all = await notes.list();
  return all.some((note) => note.id === id && hasSubstitute(note, all)) ? undefined : answer;
}

/** Asks the account's wallet to pay the invoice of a payment with an unknown outcome; see `payAgain`. */
export async function offerInvoiceAgain(pubkey: Pubkey, id: string): Promise<PaymentAnswer | undefined> {
  const wallet = payingWallet(await loadConnections(pubkey));
  return wallet && payAgain(paymentNotesOf(pubkey), id, wallet);
}

/** Keeps checking payments with an unknown outcome, at growing intervals, and again after each start of the app. */
export function watchPayments(pubkey: Pubkey): Release {
  const notes = paymentNotesOf(pubkey);
  let controller = new AbortController();
  let isReleased = false;

  const askAbout = async (note: PaymentNote) => {
    const answer = await askAboutPayment(pubkey, note.id);
    if (!answer || answer.status === 'unknown') return;
    const isNews = note.state === 'under-way' || (note.rail === 'onchain' && answer.status === 'not-paid');
    if (isNews) toastOutcome(note.sats, answer, note.rail);
  };
  const run = async ({ signal }: AbortController) => {
    for (let pauseMs = FIRST_PAUSE_MS; !signal.aborted; pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)) {
      const open = (await notes.list()).filter((note) => isUnfinished(note) && !note.preimage && !note.isMined);
      if (open.length === 0) return;
      await Promise.all(open.map(askAbout));
      await sleep(pauseMs, signal);
    }
  };
  const begin = () => {
    controller.abort();
    controller = new AbortController();
    // Fails while the device's secrets are locked. The next change or start tries again.
    if (!isReleased) run(controller).catch(() => {});
  };
  let openIds = '';
  const beginForNew = async () => {
    const ids = (await notes.list()).filter(isUnfinished).map(({ id }) => id);
    if (ids.some((id) => !openIds.includes(id))) begin();
    openIds = ids.join();
  };
  const check = () => void beginForNew().catch(() => {});
  check();
  const stop = watchPaymentNotes(pubkey, check);
  return () => {
    isReleased = true;
    stop();
    controller.abort();
  };
}
