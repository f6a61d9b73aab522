import { getEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { lazyModule } from '#src/core/waves.ts';
import { loadConnections } from '../connections/wallet-connections.ts';
import { walletById } from '../connections/wallets.ts';
import { isUnfinished, type PaymentNote, paymentNotesOf, watchPaymentNotes } from './payment-notes.ts';
import { tellOutcome } from './payment-toasts.ts';
import { checkPayment } from './settle-payment.ts';
import { type PaymentAnswer, UNKNOWN } from './types.ts';

const FIRST_PAUSE_MS = 5_000;
const MAX_PAUSE_MS = 300_000;

const loadBroadcast = lazyModule('elsewhere', () => import('../bitcoin/broadcast.ts'));

/**
 * Asks whoever was to make a payment what has become of it: a wallet, or the explorers. Returns nothing when
 * `checkPayment` does.
 */
export function askAboutPayment(pubkey: string, id: string): Promise<PaymentAnswer | undefined> {
  const notes = paymentNotesOf(pubkey);
  return checkPayment(notes, id, async (note) => {
    const { invoice, rail, wallet } = note;
    if (rail === 'onchain') {
      const { followPayment } = await loadBroadcast();
      return followPayment(getEsploraApis(pubkey), note, (change) => notes.change(id, change));
    }
    const asked = invoice ? walletById(await loadConnections(pubkey), wallet) : undefined;
    return asked && invoice ? asked.look(invoice) : UNKNOWN;
  });
}

/** Goes on asking about payments whose end nobody knows, in ever longer pauses, also after the page was closed. */
export function watchPayments(pubkey: string): Release {
  const notes = paymentNotesOf(pubkey);
  let over = new AbortController();
  let isReleased = false;

  const askAbout = async (note: PaymentNote) => {
    const answer = await askAboutPayment(pubkey, note.id);
    if (!answer || answer.status === 'unknown') return;
    const isNews = note.state === 'under-way' || (note.rail === 'onchain' && answer.status === 'not-paid');
    if (isNews) tellOutcome(note.sats, answer, note.rail);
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
    over.abort();
    over = new AbortController();
    // While the device's secrets are locked nobody can ask. The next change, or the next start, tries again.
    if (!isReleased) run(over).catch(() => {});
  };
  let openIds = '';
  const beginForNew = async () => {
    const ids = (await notes.list()).filter(isUnfinished).map(({ id }) => id);
    if (ids.some((id) => !openIds.includes(id))) begin();
    openIds = ids.join();
  };
  const look = () => void beginForNew().catch(() => {});
  look();
  const stop = watchPaymentNotes(pubkey, look);
  return () => {
    isReleased = true;
    stop();
    over.abort();
  };
}
