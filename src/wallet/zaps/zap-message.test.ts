import { generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { lnurlOf, makeInvoice } from '../../../test/network/invoices.ts';
import { type Lightning, startLightning, walletLink } from '../../../test/network/lightning.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { satsOf } from '../amounts.ts';
import { connectWallet } from '../connections/wallet-client.ts';
import { parseWalletUri } from '../connections/wallet-uri.ts';
import { browserWallet, type WebLn } from '../payments/browser-wallet.ts';
import { PaymentNotes } from '../payments/payment-notes.ts';
import { serviceWallet } from '../payments/service-wallet.ts';
import { checkPayment, deliverProof, payAgain, type PaymentProof } from '../payments/settle-payment.ts';
import type { SealedText } from '../sealed-text.ts';
import { tallyLightningZaps } from './tally-public-zaps.ts';
import { payShownInvoice, zapMessage, type ZapMeans } from './zap-message.ts';

const MESSAGE = { id: 'ab'.repeat(32), kind: 9, pubkey: 'cd'.repeat(32), tags: [] };
/** Stands for the local test service, because the app refuses addresses on this machine. */
const PUBLIC = 'https://pay.example';

let relay: TestRelay;
let lightning: Lightning;
let notes: PaymentNotes;
let proofs: PaymentProof[];
const sendProof = async (_: unknown, proof: PaymentProof) => void proofs.push(proof);

beforeEach(async () => {
  vi.stubGlobal('WebSocket', WebSocket);
  relay = await startTestRelay();
  lightning = await startLightning({ relay: relay.url });
  await lightning.ready;
  proofs = [];
  let stored: string | undefined;
  const store: SealedText = { read: async () => stored, write: async (text) => void (stored = text) };
  notes = new PaymentNotes(store, relay.url);
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await lightning.close();
  await relay.close();
});

const request: typeof fetch = async (address, options) => {
  const response = await fetch((address as string).replace(PUBLIC, lightning.url), options);
  return new Response((await response.text()).replaceAll(lightning.url, PUBLIC));
};
const aliceWallet = () => serviceWallet('alice', () => connectWallet(parseWalletUri(walletLink('alice', relay.url))!));
const order = (sats = 21) => ({
  message: MESSAGE,
  sats: satsOf(sats),
  comment: ' Thanks ',
  source: { lud06: lnurlOf('bob', PUBLIC) },
});
const meansWith = (means: Partial<ZapMeans>): ZapMeans => ({
  notes,
  relays: [relay.url],
  request,
  signer: new SecretKeySigner(generateSecretKey()),
  wallet: aliceWallet(),
  ...means,
});
const zap = (means: Partial<ZapMeans> = {}, sats?: number) => zapMessage(order(sats), meansWith(means));

test('a private zap sends its proof to the conversation, or keeps it until it can be delivered', async () => {
  expect(await zap({ sendProof })).toEqual({ status: 'paid' });
  expect(proofs).toEqual([expect.objectContaining({ amountMsats: 21_000, comment: 'Thanks' })]);

  const away = () => Promise.reject(new Error('The relays are away.'));
  expect(await zap({ sendProof: away })).toEqual({ status: 'paid' });
  const [owed] = (await notes.list()).filter(({ state }) => state === 'paid');
  await Promise.all([deliverProof(notes, owed!.id, sendProof), deliverProof(notes, owed!.id, sendProof)]);
  expect(proofs).toHaveLength(2);
});

test('a public zap counts only with a receipt of the service that was paid', async () => {
  await zap();
  await vi.waitFor(() => expect(relay.events.some(({ kind }) => kind === 9_735)).toBe(true));
  const receipts = relay.events.filter(({ kind }) => kind === 9_735);
  const receiptPubkey = receipts[0]!.pubkey;
  const again: NostrEvent = { ...receipts[0]!, id: 'ef'.repeat(32) };
  const paid = { id: MESSAGE.id, pubkey: MESSAGE.pubkey, receiptPubkey };
  expect(tallyLightningZaps([...receipts, again], paid)).toMatchObject({
    totalSats: 21,
    zaps: [{ comment: 'Thanks', rail: 'lightning' }],
  });
  const others = [{ receiptPubkey: MESSAGE.pubkey }, { id: MESSAGE.pubkey }, { pubkey: receiptPubkey }];
  expect(others.map((other) => tallyLightningZaps(receipts, { ...paid, ...other }).count)).toEqual([0, 0, 0]);
});

test.each([
  ['refuses', { refuse: 'QUOTA_EXCEEDED' }, 21, 'Not today'],
  ['gets an amount of 0', {}, 0, 'Enter an amount in sats.'],
  ['accepts only smaller amounts', {}, 2_000_000, 'Amount must be between 1 and 1,000,000 sats for this recipient.'],
  ['asks for another amount', { wrongAmount: true }, 21, 'The wallet service returned a mismatched invoice.'],
])(
  'zapMessage rejects if the wallet or service %s, and the next attempt succeeds',
  async (_, script, sats, message) => {
    lightning.script(script);
    await expect(zap({ sendProof }, sats)).rejects.toThrow(message);
    expect(lightning.paid).toEqual([]);
    lightning.script();
    expect(await zap({ sendProof })).toEqual({ status: 'paid' });
  },
);

test('no second payment for a message starts while the first one may have been sent', async () => {
  lightning.script({ hidesPayments: true, lies: true });
  const first = await zap({ sendProof });
  const [note] = await notes.list();
  expect(first).toEqual({ status: 'unknown', isTraced: false, noteId: note!.id });
  expect(await zap({ sendProof })).toEqual({ status: 'unknown', noteId: note!.id });
  expect(lightning.paid).toEqual([note!.id]);

  lightning.script();
  expect(await checkPayment(notes, note!.id, () => aliceWallet().check(note!.invoice!))).toMatchObject({
    status: 'paid',
  });
  await deliverProof(notes, note!.id, sendProof);
  expect(proofs).toHaveLength(1);
});

test.each([
  ['has no record of the payment', { knowsOnlyOwn: true, lies: true }, false],
  ['is still trying', { pending: true }, true],
])('a payment stays unknown if the wallet %s', async (_, script, isTraced) => {
  lightning.script(script);
  expect(await zap({ sendProof })).toMatchObject({ status: 'unknown', isTraced });
  // The same holds long after the invoice has expired.
  vi.setSystemTime(Date.now() + 86_400_000);
  onTestFinished(() => void vi.useRealTimers());
  const [note] = await notes.list();
  const check = () => aliceWallet().check(note!.invoice!);
  expect(await checkPayment(notes, note!.id, check)).toMatchObject({ status: 'unknown', isTraced });
});

test('an invoice that is sent again is paid once, and a refusal leaves the first attempt unknown', async () => {
  lightning.script({ hidesPayments: true, lies: true });
  await zap({ sendProof });
  const [note] = await notes.list();
  lightning.script({ hidesPayments: true, refuse: 'QUOTA_EXCEEDED' });
  expect(await payAgain(notes, note!.id, aliceWallet())).toMatchObject({ status: 'unknown' });
  const check = async () => [{ says: 'refused', reason: '' }] as const;
  await vi.waitFor(async () => expect(await checkPayment(notes, note!.id, check)).toMatchObject({ status: 'unknown' }));
  const sendPayment = vi.fn<WebLn['sendPayment']>().mockRejectedValueOnce(new Error('User rejected'));
  const other = browserWallet({ enable: async () => {}, sendPayment });
  expect(await payAgain(notes, note!.id, other)).toMatchObject({ status: 'unknown', isTraced: false });
  expect(await payAgain(notes, note!.id, other)).toMatchObject({ status: 'paid' });
  expect((await notes.list())[0]).toMatchObject({ state: 'paid', askedAgain: ['alice', 'webln', 'webln'] });
});

test('a user who gives up on a payment can pay again, and the first payment is still checked', async () => {
  lightning.script({ hidesPayments: true, lies: true });
  await zap({ sendProof });
  const [first] = await notes.list();
  await notes.change(first!.id, { isGivenUp: true });
  lightning.script();
  expect(await zap({ sendProof })).toEqual({ status: 'paid' });
  const check = () => aliceWallet().check(first!.invoice!);
  expect(await checkPayment(notes, first!.id, check)).toMatchObject({ status: 'paid' });
});

test('a payment that a closed page had not sent counts as not paid, and can’t be sent any more', async () => {
  const begin = async () => {
    const { paymentHash: id, text: invoice } = makeInvoice(21_000);
    const asked = { id, invoice, purpose: id, sats: satsOf(21), begunMs: Date.now(), comment: '' };
    await notes.begin({ ...asked, rail: 'lightning', state: 'under-way', isHeld: true });
    return id;
  };
  const check = async () => [{ says: 'nothing' }] as const;
  const held = await begin();
  expect(await checkPayment(notes, held, check)).toEqual({ status: 'not-paid', reason: '' });
  await expect(notes.letGo(held)).rejects.toThrow();

  const sent = await begin();
  await notes.letGo(sent);
  expect(await checkPayment(notes, sent, check)).toEqual({ status: 'unknown' });
});

test('without a wallet the invoice is shown, and a browser wallet found later pays the same invoice', async () => {
  const shown = await zap({ wallet: undefined });
  if (shown.status !== 'manual') throw new Error(shown.status);
  const asked: string[] = [];
  const says = (answer: () => Promise<unknown>) =>
    browserWallet({
      enable: async () => {},
      sendPayment: (invoice) => {
        asked.push(invoice);
        return answer();
      },
    });
  const pay = (answer: () => Promise<unknown>, invoice = shown.invoice) =>
    payShownInvoice(invoice, order(), meansWith({ wallet: says(answer) }));
  const fails = (reason: string) => () => Promise.reject(new Error(reason));
  const { text: expired } = makeInvoice(21_000, { issuedSecs: 0 });
  await expect(pay(fails('User rejected'), expired)).rejects.toThrow('User rejected');
  expect(asked.splice(0)).not.toContain(expired);

  await expect(pay(fails('User rejected'))).rejects.toThrow('User rejected');
  await expect(pay(fails('invoice expired. Valid until noon'))).rejects.toThrow('expired');
  expect(await pay(fails('Request timed out'))).toMatchObject({ status: 'unknown' });
  expect(await pay(async () => ({}))).toMatchObject({ status: 'unknown' });
  expect(asked).toEqual([shown.invoice, shown.invoice, shown.invoice]);
});

test('two concurrent zapMessage calls pay once', async () => {
  const first = zap();
  const slowly: typeof fetch = async (...asked) => {
    await first;
    return request(...asked);
  };
  expect([await zap({ request: slowly }), await first, lightning.paid.length]).toEqual([
    { status: 'paid' },
    { status: 'paid' },
    1,
  ]);
});
