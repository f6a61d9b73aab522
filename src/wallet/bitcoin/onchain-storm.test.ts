// Simulates many users who thank for two messages on the bitcoin chain. Explorers are slow, refuse, accept a payment
// but report an error, relay it much later, forget it, or drop what gets mined in the end. Pages close at any moment.
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { sleep } from '#src/core/clock.ts';
import { BitcoinChain } from '../../../test/network/explorer.ts';
import { satsOf } from '../amounts.ts';
import { inFastTime, numbersFrom } from '../payments/fast-clock.fixture.ts';
import { isReplaced, isUnfinished, PaymentNotes } from '../payments/payment-notes.ts';
import { checkPayment, deliverProof, type SendProof } from '../payments/settle-payment.ts';
import type { SealedText } from '../sealed-text.ts';
import { followPayment } from './broadcast.ts';
import { payOnchain } from './pay-onchain.ts';
import { signNsecPsbt } from './sign-psbt.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';

const RUNS = 1_000;
const START_MS = Date.UTC(2026, 0, 1);
const DAY_MS = 86_400_000;
const SECRET = new Uint8Array(32).fill(7);
const PAYER = bytesToHex(schnorr.getPublicKey(SECRET));
const AUTHOR = '1A1zP1eP5QGefi2DMPTfTL5SLmv7DivfNa';
const MESSAGE = { id: 'message', kind: 9, pubkey: 'author', tags: [] };
/** Most runs sign the same, and signing takes longer than everything else here. */
const signed = new BoundedMap<string, string>(100);
const APIS = ['https://one.example/api', 'https://two.example/api'];
const GONE = 'https://gone.example/api';

/** Explorers of one chain that behave randomly at each request. */
function moodyExplorers(chain: BitcoinChain, random: () => number) {
  const oldAnswers = new Map<string, string>();
  const take = (hex: string) => chain.take(hex).catch((error: Error) => error);
  return async (address: string, { body, signal }: RequestInit): Promise<Response> => {
    const path = new URL(address).pathname.replace('/api', '');
    await sleep(random() * 3_000);
    signal?.throwIfAborted();
    if (address.startsWith(GONE)) throw new TypeError('offline');
    const mood = random();
    if (typeof body !== 'string') {
      if (mood < 0.1) throw new TypeError('offline');
      if (mood < 0.15) return new Response('busy', { status: 503 });
      const { body: found, status } = chain.ask(path);
      const text = JSON.stringify(found);
      // Explorers learn a little later what is spent.
      const old = path.endsWith('/utxo') && mood < 0.4 ? oldAnswers.get(path) : undefined;
      oldAnswers.set(path, text);
      return new Response(old ?? text, { status });
    }
    if (mood < 0.1) throw new TypeError('offline');
    if (mood < 0.2) return new Response('min relay fee not met', { status: 400 });
    if (mood < 0.3) {
      void sleep(random() * 1_800_000).then(() => take(body));
      throw new TypeError('connection lost');
    }
    const taken = await take(body);
    if (mood < 0.4) return new Response('it failed', { status: random() < 0.5 ? 400 : 500 });
    if (mood < 0.5) throw new TypeError('connection lost');
    return taken instanceof Error ? new Response(taken.message, { status: 400 }) : new Response(taken);
  };
}

const THANKS = [
  { purpose: 'one', sats: satsOf(9_000), rate: 6 },
  { purpose: 'two', sats: satsOf(8_000), rate: 12 },
];

/** Continues until both payments are in blocks, and presses "send" only when that is offered. */
async function thankTwice(seed: number) {
  const random = numbersFrom(seed);
  const chain = new BitcoinChain();
  chain.fund(bitcoinAddressForPubkey(PAYER), 30_000, 20_000);
  const apis = random() < 0.2 ? [GONE, ...APIS] : APIS;
  vi.stubGlobal('fetch', moodyExplorers(chain, random));
  const payments = () => chain.transactions.filter(({ vout }) => vout[0]?.scriptpubkey_address === AUTHOR);
  const delivered = new Set<string>();
  const called = new Set<string>();
  let stored: string | undefined;
  for (let visit = 0; visit < 60; visit++) {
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
    const sendProof: SendProof = async (_, proof) => {
      requireOpen();
      if (random() < 0.2) throw new Error('The relays are away.');
      if ('txid' in proof) delivered.add(proof.txid);
    };
    const stay = async (): Promise<boolean> => {
      const all = await notes.list();
      const open = all.filter((note) => note.state !== 'not-paid' && isUnfinished(note));
      const unpaid = THANKS.find(({ purpose }) =>
        all.every((note) => note.purpose !== purpose || ['not-paid', 'under-way'].includes(note.state)),
      );
      if (!unpaid && open.length === 0) return true;
      // Another tab may not know about it yet and offer to send.
      const isAsked = open.some(({ purpose }) => purpose === unpaid?.purpose);
      if (!unpaid || (open.length > 0 && random() < (isAsked ? 0.8 : 0.5))) {
        for (const { id } of open) {
          await checkPayment(notes, id, (note) => followPayment(apis, note, isReplaced(note, all)));
          await deliverProof(notes, id, sendProof).catch(() => {});
        }
        return false;
      }
      const signPsbt = async (psbt: string) => {
        if (random() < 0.1) throw new Error('Not today');
        return signed.recall(psbt, () => signNsecPsbt(psbt, SECRET));
      };
      const order = { ...unpaid, message: MESSAGE, address: AUTHOR, comment: '', shownFee: satsOf(5_000) };
      await payOnchain(order, { apis, notes, sender: PAYER, signPsbt, sendProof });
      return false;
    };
    const closesMs = random() < 0.5 ? random() * 20_000 : DAY_MS / 24;
    const isDone = await Promise.race([stay().catch(() => false), sleep(closesMs).then(() => false)]);
    // A new attempt may send the very same transaction.
    for (const { id, state } of await notes.list()) called[state === 'not-paid' ? 'add' : 'delete'](id);
    if (isDone) break;
    isClosed = true;
    await sleep(random() * 1_800_000);
    const [news, fate] = [random(), random() < 0.5 ? 'hide' : 'forget'] as const;
    if (news < 0.2) chain.mine();
    else if (news < 0.4) for (const { txid } of payments()) chain[fate](txid);
  }
  await sleep(DAY_MS);
  chain.mine();
  const paid = THANKS.map(({ sats }) => payments().filter(({ vout }) => vout[0]?.value === sats).length);
  const lies = payments().filter(({ txid }) => called.has(txid)).length;
  return { seed, paid, delivered: delivered.size, lies };
}

test('with unreliable explorers, no payment is sent twice or reported as failed although it was mined', async () => {
  const results: Awaited<ReturnType<typeof thankTwice>>[] = [];
  for (let seed = 0; seed < RUNS; seed++) results.push(await inFastTime(START_MS, () => thankTwice(seed)));
  expect(results.filter(({ lies, paid }) => lies > 0 || paid.some((count) => count > 1))).toEqual([]);
  // Most runs end well: the precautions prevent no payments, and the conversation learns about them.
  const isWell = ({ paid, delivered }: (typeof results)[number]) =>
    delivered === 2 && paid.every((count) => count === 1);
  expect(results.filter(isWell).length).toBeGreaterThan(RUNS * 0.9);
});
