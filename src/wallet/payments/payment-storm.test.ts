// Many people who thank somebody once, with wallets that are slow, refuse, lose answers or contradict themselves, on
// pages that close at any moment.
import { expect, test } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { type Invoice, makeInvoice } from '../../../test/network/invoices.ts';
import { satsOf } from '../amounts.ts';
import { type WalletClient, WalletRefusal, WalletSilence } from '../connections/wallet-client.ts';
import type { SealedText } from '../sealed-text.ts';
import { payZapInvoice } from '../zaps/zap-message.ts';
import { inFastTime, numbersFrom } from './fast-clock.fixture.ts';
import { isUnfinished, PaymentNotes } from './payment-notes.ts';
import { serviceWallet } from './service-wallet.ts';
import { checkPayment, tellOfPayment, type TellOfPayment } from './settle-payment.ts';

const RUNS = 1_000;
const START_MS = Date.UTC(2026, 0, 1);
const DAY_MS = 86_400_000;
const MESSAGE = { id: 'message', kind: 9, pubkey: 'author', tags: [] };

type Fate = 'open' | 'under-way' | 'settled' | 'failed';

/** A wallet with a mood for each payment. What it says can be wrong or missing; what it does is in `fates`. */
class MoodyWallet {
  readonly fates = new Map<string, Fate>();
  readonly #random: () => number;
  readonly #canLookUp: boolean;

  constructor(random: () => number) {
    this.#random = random;
    this.#canLookUp = random() < 0.8;
  }

  #oneOf = <Choice>(...choices: readonly Choice[]): Choice => choices[Math.floor(this.#random() * choices.length)]!;

  async answer(method: string, invoice: Invoice): Promise<Record<string, unknown>> {
    await sleep(this.#random() * 3_000);
    const { paymentHash, preimage } = invoice;
    if (method === 'lookup_invoice') {
      if (!this.#canLookUp) throw new WalletRefusal('NOT_IMPLEMENTED', '');
      if (this.#random() < 0.3) throw new WalletSilence();
      const fate = this.fates.get(paymentHash) ?? 'open';
      if (fate === 'open') throw new WalletRefusal('NOT_FOUND', '');
      const state = { settled: 'settled', failed: 'failed', 'under-way': 'pending' }[fate];
      return { state, ...(fate === 'settled' && this.#random() < 0.7 && { preimage }) };
    }
    const mood = this.#oneOf('pays', 'pays late', 'refuses', 'fails', 'hears late', 'never hears of it');
    if (mood === 'never hears of it') throw new WalletSilence();
    if (mood === 'hears late') {
      void sleep(this.#random() * 500_000).then(() => this.fates.set(paymentHash, 'settled'));
      throw new WalletSilence();
    }
    if (mood === 'refuses') throw new WalletRefusal('INSUFFICIENT_BALANCE', 'not enough');
    this.fates.set(paymentHash, 'under-way');
    const end: Fate = mood === 'fails' ? 'failed' : 'settled';
    const work = sleep(mood === 'pays late' ? this.#random() * 7_200_000 : 1_000).then(() =>
      this.fates.set(paymentHash, end),
    );
    if (mood === 'pays late') throw this.#oneOf<Error>(new WalletSilence(), new WalletRefusal('INTERNAL', 'oh'));
    await work;
    const word = this.#oneOf('truth', 'silence', 'confusion', 'no proof');
    if (word === 'silence') throw new WalletSilence();
    if (word === 'confusion') throw new WalletRefusal(this.#oneOf('INTERNAL', 'OTHER'), 'oh');
    if (end === 'failed') throw new WalletRefusal('PAYMENT_FAILED', 'no route');
    return word === 'truth' ? { preimage } : {};
  }
}

/** Goes on until the payment is certain, and presses "send" only when that is offered. */
async function thankOnce(seed: number) {
  const random = numbersFrom(seed);
  const wallet = new MoodyWallet(random);
  const told = new Set<string>();
  const lies: string[] = [];
  let stored: string | undefined;
  for (let visit = 0; visit < 30; visit++) {
    let isClosed = false;
    const requireOpen = () => {
      if (isClosed) throw new Error('This page is gone.');
    };
    const store: SealedText = {
      async read() {
        requireOpen();
        return stored;
      },
      async write(text) {
        requireOpen();
        stored = text;
      },
    };
    const notes = new PaymentNotes(store, `notes ${seed}`);
    const invoice = makeInvoice(21_000);
    const walletFor = (asked: Invoice) =>
      serviceWallet('wallet', (): WalletClient => ({
        async request(method, _params, _timeoutMs, leave) {
          if (leave) {
            await sleep(random() * 4_000);
            await leave();
          }
          requireOpen();
          const result = await wallet.answer(method, asked);
          requireOpen();
          return result;
        },
        close() {},
      }));
    const noteNotPaid = (hash: string) => {
      if (!isClosed && ['settled', 'under-way'].includes(wallet.fates.get(hash) ?? '')) lies.push(hash);
    };
    const tell: TellOfPayment = async (_, proof) => {
      requireOpen();
      if (random() < 0.2) throw new Error('The relays are away.');
      if ('preimage' in proof) told.add(proof.preimage);
    };
    const closesMs = random() < 0.5 ? random() * 20_000 : DAY_MS;
    const stay = async (): Promise<boolean> => {
      const open = (await notes.list()).find(isUnfinished);
      // Another tab may not know yet, and offers to send.
      if (open && random() < 0.8) {
        const asked = { text: open.invoice!, paymentHash: open.id, preimage: known.get(open.id)!, amountMsats: 21_000 };
        const answer = open.preimage
          ? undefined
          : await checkPayment(notes, open.id, () => walletFor(asked).look(asked.text));
        if (answer?.status === 'not-paid' && open.state === 'under-way') noteNotPaid(open.id);
        await tellOfPayment(notes, open.id, tell).catch(() => {});
        return open.state === 'paid' || answer?.status === 'paid';
      }
      if (told.size > 0) return true;
      known.set(invoice.paymentHash, invoice.preimage);
      const order = { message: MESSAGE, sats: satsOf(21), comment: '' };
      try {
        const outcome = await payZapInvoice(invoice.text, order, { notes, tell, wallet: walletFor(invoice) });
        return outcome.status !== 'unknown';
      } catch {
        noteNotPaid(invoice.paymentHash);
        return false;
      }
    };
    const isPaid = await Promise.race([stay().catch(() => false), sleep(closesMs).then(() => false)]);
    if (isPaid) break;
    isClosed = true;
    await sleep(random() * 1_800_000);
  }
  await sleep(DAY_MS);
  const settled = [...wallet.fates.values()].filter((fate) => fate === 'settled').length;
  return { seed, settled, lies };
}

const known = new Map<string, string>();

test('nothing is paid twice, and nothing is called failed that went through', async () => {
  const results = [];
  for (let seed = 0; seed < RUNS; seed++) results.push(await inFastTime(START_MS, () => thankOnce(seed)));
  expect(results.filter(({ lies, settled }) => settled > 1 || lies.length > 0)).toEqual([]);
  // Most end well, so the care costs nobody the payment.
  expect(results.filter(({ settled }) => settled === 1).length).toBeGreaterThan(RUNS * 0.8);
});
