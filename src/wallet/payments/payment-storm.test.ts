// Simulates many users who thank once. Wallets are slow, refuse, lose answers, forget payments or contradict
// themselves. Pages close at any moment.
import { expect, test } from 'vitest';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import { type Invoice, makeInvoice } from '../../../test/network/invoices.ts';
import { satsOf } from '../amounts.ts';
import { type WalletClient, WalletRefusal, WalletSilence } from '../connections/wallet-client.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import type { SealedText } from '../sealed-text.ts';
import { payZapInvoice } from '../zaps/zap-message.ts';
import { browserWallet } from './browser-wallet.ts';
import { inFastTime, numbersFrom } from './fast-clock.fixture.ts';
import { isUnfinished, PaymentNotes } from './payment-notes.ts';
import { serviceWallet } from './service-wallet.ts';
import { checkPayment, deliverProof, payAgain, type SendProof } from './settle-payment.ts';
import type { InvoiceWallet } from './types.ts';

const RUNS = 1_000;
const START_MS = Date.UTC(2026, 0, 1);
const DAY_MS = 86_400_000;
const MESSAGE = { id: 'message', kind: 9, pubkey: 'author', tags: [] };

type Fate = 'open' | 'under-way' | 'settled' | 'failed';

/** A wallet that behaves randomly. Its answers can be wrong or missing; `fates` tells what it really does. */
class MoodyWallet {
  readonly fates = new Map<string, Fate>();
  readonly #random: () => number;
  readonly #memory: 'good' | 'short' | 'own invoices' | 'none';

  constructor(random: () => number) {
    this.#random = random;
    this.#memory = this.#oneOf('good', 'good', 'short', 'own invoices', 'none');
  }

  #oneOf = <Choice>(...choices: readonly Choice[]): Choice => choices[Math.floor(this.#random() * choices.length)]!;

  #lookUp({ paymentHash, preimage }: Invoice): Record<string, unknown> {
    if (this.#memory === 'none') throw new WalletRefusal('NOT_IMPLEMENTED', '');
    if (this.#random() < 0.3) throw new WalletSilence();
    const fate = this.fates.get(paymentHash) ?? 'open';
    const isForgotten = this.#memory === 'own invoices' || (this.#memory === 'short' && this.#random() < 0.5);
    if (fate === 'open' || isForgotten) {
      if (this.#random() < 0.3) return { state: 'expired' };
      throw new WalletRefusal('NOT_FOUND', '');
    }
    const state = { settled: 'settled', failed: 'failed', 'under-way': 'pending' }[fate];
    return { state, ...(fate === 'settled' && this.#random() < 0.7 && { preimage }) };
  }

  async answer(method: string, invoice: Invoice): Promise<Record<string, unknown>> {
    await sleep(this.#random() * 3_000);
    if (method === 'lookup_invoice') return this.#lookUp(invoice);
    const { paymentHash, preimage } = invoice;
    const before = this.fates.get(paymentHash);
    if (before === 'settled' || before === 'under-way')
      throw new WalletRefusal('PAYMENT_FAILED', this.#oneOf('invoice is already paid', 'no route'));
    if (nowSeconds() > parseBolt11(invoice.text).expiresSecs!) throw new WalletRefusal('OTHER', 'invoice expired');
    const mood = this.#oneOf('pays', 'pays late', 'refuses', 'fails', 'hears late', 'never hears of it');
    if (mood === 'never hears of it') throw new WalletSilence();
    if (mood === 'hears late') {
      void sleep(this.#random() * 500_000).then(() => this.fates.set(paymentHash, 'settled'));
      throw new WalletSilence();
    }
    if (mood === 'refuses') throw new WalletRefusal('INSUFFICIENT_BALANCE', 'insufficient balance');
    this.fates.set(paymentHash, 'under-way');
    const end: Fate = mood === 'fails' ? 'failed' : 'settled';
    const work = sleep(mood === 'pays late' ? this.#random() * 7_200_000 : 1_000).then(() =>
      this.fates.set(paymentHash, end),
    );
    if (mood === 'pays late' && this.#random() < 0.3) return {};
    if (mood === 'pays late') throw this.#oneOf<Error>(new WalletSilence(), new WalletRefusal('INTERNAL', 'oh'));
    await work;
    const word = this.#oneOf('truth', 'silence', 'confusion', 'no proof');
    if (word === 'silence') throw new WalletSilence();
    if (word === 'confusion') throw new WalletRefusal(this.#oneOf('INTERNAL', 'OTHER'), 'oh');
    if (end === 'failed') throw new WalletRefusal('PAYMENT_FAILED', 'payment failed');
    return word === 'truth' ? { preimage } : {};
  }

  /** Errors of browser extensions that don't know the outcome themselves. */
  confusion = () => new Error(this.#oneOf('context canceled', 'connect ECONNREFUSED 127.0.0.1:8080', 'Unknown error'));
}

/** Continues until the outcome is certain, and does only what is offered. */
async function thankOnce(seed: number) {
  const random = numbersFrom(seed);
  const wallet = new MoodyWallet(random);
  const isOfBrowser = random() < 0.3;
  const delivered = new Set<string>();
  const known = new Map<string, Invoice>();
  const called = new Set<string>();
  let hasGivenUp = false;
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
    const ask = async (method: string, invoice: Invoice) => {
      requireOpen();
      const result = await wallet.answer(method, invoice);
      requireOpen();
      return result;
    };
    const service = (invoice: Invoice) =>
      serviceWallet('wallet', (): WalletClient => ({
        async request(method, _params, _timeoutMs, leave) {
          if (leave) {
            await sleep(random() * 4_000);
            await leave();
          }
          return ask(method, invoice);
        },
        close() {},
      }));
    const browser = (invoice: Invoice) =>
      browserWallet({
        enable: () => sleep(random() * 4_000),
        sendPayment: () =>
          ask('pay_invoice', invoice).catch((error: Error) => {
            const isClear = error instanceof WalletRefusal && !['INTERNAL', 'OTHER'].includes(error.code);
            throw isClear ? error : wallet.confusion();
          }),
      });
    const walletFor = (invoice: Invoice): InvoiceWallet => (isOfBrowser ? browser : service)(invoice);
    const sendProof: SendProof = async (_, proof) => {
      requireOpen();
      if (random() < 0.2) throw new Error('The relays are away.');
      if ('preimage' in proof) delivered.add(proof.preimage);
    };
    const closesMs = random() < 0.5 ? random() * 20_000 : DAY_MS;
    const stay = async (): Promise<boolean> => {
      const open = (await notes.list()).find((note) => isUnfinished(note) && !note.isGivenUp);
      // Another tab may not know about it yet and offer to send.
      if (open && random() < 0.8) {
        const asked = known.get(open.id)!;
        const isAlive = nowSeconds() < parseBolt11(asked.text).expiresSecs!;
        if (open.state === 'under-way' && isAlive && random() < 0.5) {
          const again = await payAgain(notes, open.id, walletFor(asked));
          return again?.status === 'paid';
        }
        const answer = open.preimage
          ? undefined
          : await checkPayment(notes, open.id, () => walletFor(asked).check(asked.text));
        await deliverProof(notes, open.id, sendProof).catch(() => {});
        const isShown = ['settled', 'under-way'].includes(wallet.fates.get(open.id) ?? '');
        if (answer?.status === 'unknown' && !isAlive && !isShown) {
          hasGivenUp = true;
          await notes.change(open.id, { isGivenUp: true });
        }
        return open.state === 'paid' || answer?.status === 'paid';
      }
      if (delivered.size > 0) return true;
      const invoice = makeInvoice(21_000);
      known.set(invoice.paymentHash, invoice);
      const order = { message: MESSAGE, sats: satsOf(21), comment: '' };
      const outcome = await payZapInvoice(invoice.text, order, { notes, sendProof, wallet: walletFor(invoice) });
      return outcome.status !== 'unknown';
    };
    const isPaid = await Promise.race([stay().catch(() => false), sleep(closesMs).then(() => false)]);
    for (const { id, state } of await notes.list()) if (state === 'not-paid') called.add(id);
    if (isPaid) break;
    isClosed = true;
    await sleep(random() * 1_800_000);
  }
  await sleep(DAY_MS);
  const settled = [...wallet.fates].flatMap(([id, fate]) => (fate === 'settled' ? [id] : []));
  return { seed, settled: settled.length, hasGivenUp, lies: settled.filter((id) => called.has(id)) };
}

test('with unreliable wallets, nothing is paid twice or reported as failed although it was paid', async () => {
  const results: Awaited<ReturnType<typeof thankOnce>>[] = [];
  for (let seed = 0; seed < RUNS; seed++) results.push(await inFastTime(START_MS, () => thankOnce(seed)));
  // Users who have said that their wallet shows no payment were warned that they may pay twice.
  const wrong = results.filter(({ hasGivenUp, lies, settled }) => lies.length > 0 || (settled > 1 && !hasGivenUp));
  expect(wrong).toEqual([]);
  // Most runs end well: the precautions prevent no payments.
  expect(results.filter(({ settled }) => settled === 1).length).toBeGreaterThan(RUNS * 0.8);
});
