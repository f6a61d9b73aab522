import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { BitcoinChain } from '../../../test/network/explorer.ts';
import { satsOf } from '../amounts.ts';
import { hasSubstitute, isReplaced, PaymentNotes } from '../payments/payment-notes.ts';
import { checkPayment } from '../payments/settle-payment.ts';
import { followPayment } from './broadcast.ts';
import { type OnchainOrder, payOnchain } from './pay-onchain.ts';
import { signNsecPsbt } from './sign-psbt.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';

const SECRET = new Uint8Array(32).fill(9);
const PAYER = bytesToHex(schnorr.getPublicKey(SECRET));
const AUTHOR = '1A1zP1eP5QGefi2DMPTfTL5SLmv7DivfNa';
const SILENT =
  'sp1qqgste7k9hx0qftg6qmwlkqtwuy6cycyavzmzj85c6qdfhjdpdjtdgqjuexzk6murw56suy3e0rd2cgqvycxttddwsvgxe2usfpxumr70xc9pkqwv';
const APIS = ['https://explorer.example'];
const ORDER = { purpose: 'thanks', address: AUTHOR, comment: '', sats: satsOf(5_000), rate: 2, shownFee: satsOf(308) };

let chain: BitcoinChain;
/** The explorer accepts transactions, but reports an error and shows none of them. */
let isLying: boolean;
let notes: PaymentNotes;

beforeEach(() => {
  chain = new BitcoinChain();
  chain.fund(bitcoinAddressForPubkey(PAYER), 10_000);
  isLying = false;
  let stored: string | undefined;
  const store = { read: async () => stored, write: async (text: string | undefined) => void (stored = text) };
  notes = new PaymentNotes(store, 'notes');
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit) => {
    const path = new URL(address).pathname;
    if (typeof body !== 'string') {
      if (isLying && path.startsWith('/tx/')) return new Response('', { status: 404 });
      const answer = chain.ask(path);
      return Response.json(answer.body, answer);
    }
    const txid = await chain.take(body).catch((error: Error) => error);
    if (txid instanceof Error) return new Response(txid.message, { status: 400 });
    return isLying ? new Response('no', { status: 400 }) : new Response(txid);
  });
});
afterEach(() => vi.unstubAllGlobals());

const pay = (change: Partial<OnchainOrder> = {}, signPsbt = async (psbt: string) => signNsecPsbt(psbt, SECRET)) =>
  payOnchain(
    { ...ORDER, ...change },
    {
      apis: APIS,
      notes,
      sender: PAYER,
      signPsbt,
    },
  );
const sentCount = () => chain.transactions.length - 1;

test.each([
  ['dust', { sats: satsOf(545) }, 'at least 546 sats'],
  ['more than the available coins', { sats: satsOf(9_693) }, 'Need ~10,001 sats, have 10,000'],
  ['a higher fee than was shown', { shownFee: satsOf(307) }, 'The network fee is 308 sats'],
  ['a mistyped address', { address: AUTHOR.replace('Div', 'Dlv') }, 'failed validation'],
  ['an address of another network', { address: 'tb1qw508d6qejxtdg4y5r3zarvary0c5xw7kxpjzsx' }, 'failed validation'],
])('payOnchain rejects %s', async (_, change, reason) => {
  await expect(pay(change)).rejects.toThrow(reason);
  expect(sentCount()).toBe(0);
});

test.each([AUTHOR, SILENT])(
  'payOnchain sends the chosen amount to %.8s… for the fee that was shown',
  async (address) => {
    const { status, txid } = await pay({ address });
    const sent = chain.transactions.at(-1)!;
    expect([status, txid, sent.vout.map(({ value }) => value)]).toEqual(['paid', sent.txid, [5_000, 4_692]]);
  },
);

test('a transaction that was accepted despite an error response is not sent again', async () => {
  isLying = true;
  await expect(pay()).rejects.toThrow('No explorer took the transaction: no');
  isLying = false;
  expect((await pay()).status).toBe('unknown');
  expect(sentCount()).toBe(1);
});

test('two concurrent payOnchain calls for the same purpose pay once', async () => {
  const [first, second] = await Promise.all([pay(), pay()]);
  expect([second, sentCount()]).toEqual([first, 1]);
});

test('a Lightning payment made while the signer was busy replaces the on-chain payment', async () => {
  const signPsbt = async (psbt: string) => {
    const lightning = { id: 'invoice', purpose: ORDER.purpose, rail: 'lightning', state: 'done' } as const;
    await notes.begin({ ...lightning, sats: ORDER.sats, begunMs: Date.now(), comment: '' });
    return signNsecPsbt(psbt, SECRET);
  };
  expect(await pay({}, signPsbt)).toEqual({ status: 'paid', txid: 'invoice' });
  expect(sentCount()).toBe(0);
});

test('a payment that explorers dropped stays unknown, and only one with the same coins can replace it', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { txid } = await pay();
  const follow = async (id: string) => {
    const all = await notes.list();
    const note = all.find((each) => each.id === id)!;
    return checkPayment(notes, id, () => followPayment(APIS, note, isReplaced(note, all)));
  };
  chain.hide(txid);
  expect(await follow(txid)).toEqual({ status: 'unknown', isTraced: false });
  await expect(pay({ rate: 3, shownFee: satsOf(462) })).resolves.toEqual({ status: 'unknown', txid });

  vi.setSystemTime(Date.now() + 3_600_000);
  expect(await follow(txid)).toEqual({ status: 'unknown', isTraced: false });
  const lightning = { id: 'invoice', purpose: ORDER.purpose, rail: 'lightning', state: 'under-way' } as const;
  const begun = { ...lightning, sats: ORDER.sats, begunMs: Date.now(), comment: '' };
  expect(await notes.begin(begun)).toMatchObject({ id: txid });
  const second = await pay();
  expect(second.status).toBe('paid');
  expect(second.txid).not.toBe(txid);

  // The miners had the first one all along.
  chain.mine();
  expect(await follow(txid)).toMatchObject({ status: 'paid', isMined: true });
  expect(await follow(second.txid)).toMatchObject({ status: 'not-paid' });
  const all = await notes.list();
  expect(all.every((note) => hasSubstitute(note, all))).toBe(false);
  expect(
    hasSubstitute(
      all.find(({ id }) => id === second.txid)!,
      all,
    ),
  ).toBe(true);
});

test('a payment answered with a web page has the status "unknown"', async () => {
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit) => {
    if (typeof body === 'string') return new Response('<!doctype html>');
    const answer = chain.ask(new URL(address).pathname);
    return Response.json(answer.body, answer);
  });
  expect((await pay()).status).toBe('unknown');
});

test('payOnchain rejects and stores no payment if no explorer answers', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  await expect(pay()).rejects.toThrow('No explorer answers');
  expect(await notes.list()).toEqual([]);
});
