import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { generateSecretKey } from 'nostr-tools/pure';
import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { paymentTargetsKey } from '#src/accounts/lists/payments/payment-targets-key.ts';
import type { PublishedTargets } from '#src/accounts/lists/payments/payment-targets.ts';
import { PsbtUnsupportedError } from '#src/accounts/signers/psbt-signing.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { SignerSilentError } from '#src/accounts/signers/signer-silence.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { until } from '#src/core/until.fixture.ts';
import { lnurlOf } from '../../test/network/invoices.ts';
import { type Lightning, startLightning, walletLink } from '../../test/network/lightning.ts';
import { startTestRelay, type TestRelay } from '../../test/network/relay.ts';
import { satsOf } from './amounts.ts';
import { addConnection, removeConnection } from './connections/wallet-connections.ts';
import { PayInvoiceButton } from './payments/pay-invoice-button.tsx';
import { type PaymentNote, paymentNotesOf, zapPurpose } from './payments/payment-notes.ts';
import { askAboutPayment } from './payments/watch-payments.ts';
import { ZapDialogImpl } from './zaps/dialog/zap-dialog-impl.tsx';

const ALICE = 'a1'.repeat(32) as Pubkey;
const BOB = 'b0'.repeat(32);
const PUBLIC = 'https://pay.example';
const MESSAGE = { id: 'ab'.repeat(32), kind: 9, pubkey: BOB, tags: [] };
const NO_RELAYS = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

let queryClient: QueryClient;
let relay: TestRelay;
let lightning: Lightning;
let root: Root | undefined;
let screen: HTMLElement;
let proofCount = 0;
const sendProof = async () => {
  proofCount++;
};

beforeEach(async () => {
  queryClient = new QueryClient({ defaultOptions: { queries: { staleTime: 60_000 } } });
  vi.stubGlobal('WebSocket', WebSocket);
  relay = await startTestRelay();
  lightning = await startLightning({ relay: relay.url });
  await lightning.ready;
  const realFetch = globalThis.fetch;
  vi.stubGlobal('fetch', async (address: string) => {
    if (!address.startsWith(PUBLIC)) throw new Error('offline');
    const response = await realFetch(address.replace(PUBLIC, lightning.url));
    return new Response((await response.text()).replaceAll(lightning.url, PUBLIC));
  });
  await addConnection(ALICE, walletLink('alice', relay.url));
});
afterEach(async () => {
  await act(async () => root?.unmount());
  vi.unstubAllGlobals();
  localStorage.clear();
  await lightning.close();
  await relay.close();
});

async function show(children: ReactNode, bob: object = { lud06: lnurlOf('bob', PUBLIC) }, login: object = {}) {
  queryClient.setQueryData(authorQueryKey(BOB), { metadata: { name: 'Bob', ...bob } });
  queryClient.setQueryData(paymentTargetsKey(BOB), published);
  // This login can't sign transactions, so the dialog starts with Lightning.
  const user = {
    method: 'x-android-signer',
    pubkey: ALICE,
    signer: new SecretKeySigner(generateSecretKey()),
    ...login,
  } as SignedInUser;
  await act(async () => root?.unmount());
  screen = document.body.appendChild(document.createElement('div'));
  root = createRoot(screen);
  await act(async () =>
    root?.render(
      <QueryClientProvider client={queryClient}>
        <EventStoreProvider>
          <NostrProvider relaySets={NO_RELAYS}>
            <CurrentUserContext value={{ user, users: [user] }}>{children}</CurrentUserContext>
          </NostrProvider>
        </EventStoreProvider>
      </QueryClientProvider>,
    ),
  );
}

/** Bob's payment targets. */
let published: PublishedTargets = { targets: [] };

const openZap = () => show(<ZapDialogImpl target={MESSAGE} sendZap={sendProof} onDone={() => {}} />);

const press = (name: string) =>
  until(() => {
    const found = [...screen.querySelectorAll('button')].find(
      ({ disabled, textContent }) => !disabled && textContent.includes(name),
    );
    if (!found) throw new Error(`${name} is not among: ${screen.textContent}`);
    act(() => found.click());
  });
const reads = (text: string) => until(() => expect(screen.textContent).toContain(text));

test('while the result of a payment is unknown, the dialog offers to check it, not to send again', async () => {
  lightning.script({ lies: true, hidesPayments: true });
  await openZap();
  await press('Send 500 sats');
  await reads('Not known yet');
  await openZap();
  await reads('Not known yet');
  expect(screen.textContent).not.toContain('Send');
  lightning.script();
  await press('Check again');
  await reads('Bitcoin sent');
  expect([lightning.paid.length, proofCount]).toEqual([1, 1]);
});

test('a reopened dialog knows the result of a payment that was checked meanwhile', async () => {
  lightning.script({ lies: true, hidesPayments: true });
  await openZap();
  await press('Send 500 sats');
  await reads('Not known yet');
  await show(null);
  lightning.script();
  const [note] = await paymentNotesOf(ALICE).list();
  await askAboutPayment(ALICE, note!.id);
  await openZap();
  await reads('Send 500 sats');
  expect(screen.textContent).not.toContain('Not known yet');
});

test('an invoice in a message is paid after a confirmation, and stays marked as paid', async () => {
  const answer = await fetch(`${PUBLIC}/pay/bob/invoice?amount=2100000`);
  const { pr } = (await answer.json()) as { readonly pr: string };
  await show(<PayInvoiceButton invoice={pr} />);
  await press('Pay');
  await press('Confirm 2.1k sats?');
  await reads('Paid ✓');
  await show(<PayInvoiceButton invoice={pr} />);
  await reads('Paid ✓');
  expect(lightning.paid).toHaveLength(1);
});

test('a user whose signer can’t sign Bitcoin transactions gets a QR code for another wallet', async () => {
  await show(<ZapDialogImpl target={MESSAGE} sendZap={sendProof} onDone={() => {}} />, {});
  await reads("Your signer can't sign Bitcoin transactions.");
  await until(() => expect(screen.querySelector('[aria-label="Bitcoin payment QR code"]')).toBeTruthy());
  expect(screen.textContent).toContain("this zap won't be attributed to you");
});

test('a wallet that was removed in another tab is not used to pay', async () => {
  await openZap();
  await reads('Send 500 sats');
  await removeConnection(ALICE, walletLink('alice', relay.url));
  await press('Send 500 sats');
  act(() => void window.dispatchEvent(new StorageEvent('storage', { key: null })));
  await reads('You can still zap by scanning this QR');
  expect(lightning.paid).toEqual([]);
});

test('if a browser wallet’s result is unknown, the same invoice is offered, and later a new payment', async () => {
  await removeConnection(ALICE, walletLink('alice', relay.url));
  const sendPayment = vi.fn<(invoice: string) => Promise<never>>(() => Promise.reject(new Error('context canceled')));
  vi.stubGlobal('webln', { enable: async () => {}, sendPayment });
  await openZap();
  await press('Send 500 sats');
  await reads("your wallet can't tell OSTREL");
  expect(screen.textContent).not.toContain('Check again');
  await press('Pay the same invoice');
  await until(() => expect(sendPayment).toHaveBeenCalledTimes(2));
  expect(new Set(sendPayment.mock.calls.flat()).size).toBe(1);

  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  vi.setSystemTime(Date.now() + 3_600_000);
  await openZap();
  await reads('If it went through after all, you pay twice');
  await press('My wallet shows no payment');
  await reads('Send 500 sats');
});

test('no Lightning payment is offered while an on-chain payment with reused coins may still be mined', async () => {
  const nowMs = Date.now();
  const dropped: PaymentNote = {
    id: '01'.repeat(32),
    rail: 'onchain',
    purpose: zapPurpose(MESSAGE.id),
    state: 'under-way',
    sats: satsOf(5_000),
    begunMs: nowMs - 7_200_000,
    untracedMs: nowMs - 7_100_000,
    comment: '',
    coins: [`${'cd'.repeat(32)}:0`],
  };
  const notes = paymentNotesOf(ALICE);
  await notes.begin(dropped);
  await notes.begin({ ...dropped, id: '02'.repeat(32), purpose: zapPurpose('another'), begunMs: nowMs });
  await openZap();
  await reads('only one of the two can go through');
  expect(screen.textContent).not.toContain('Send');
});

/** With a remote signer, and coins worth 500 dollars. */
async function openOnchainZap(signPsbt: () => Promise<string>, usd = 50_000, value = 1_000_000) {
  const utxo = value > 0 ? [{ txid: 'cd'.repeat(32), vout: 0, value }] : [];
  const answers = { utxo, prices: { USD: usd } };
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(answers[address.split('/').at(-1) as keyof typeof answers] ?? {}),
  );
  const login = { method: 'bunker', signer: { signPsbt } };
  await show(<ZapDialogImpl target={MESSAGE} sendZap={sendProof} onDone={() => {}} />, undefined, login);
}

test('the dialog shows the amount in sats with its recipient and the network fee', async () => {
  await openOnchainZap(() => Promise.reject(new Error('Not now')), 600);
  await until(() => expect(screen.textContent).toContain('833,333 sats to Bob, 154 sats for the network'));
});

test.each([
  ['unusable', "The Bitcoin address that Bob has published can't be used"],
  ['unread', 'No relay says whether Bob has published a Bitcoin address'],
] as const)('the dialog tells the payer if the recipient’s Bitcoin address is %s', async (lacksBitcoin, text) => {
  published = { targets: [], lacksBitcoin };
  onTestFinished(() => void (published = { targets: [] }));
  await openOnchainZap(() => Promise.reject(new Error('Not now')));
  await until(() => expect(screen.textContent).toContain(text));
});

test.each([
  ['has not answered', 1_000_000, "Your signer hasn't answered", 'Send $'],
  ['has no coins', 0, "You don't have any Bitcoin here yet", undefined],
])('a remote signer that %s leads to a QR code and a retry button', async (_, value, text, form) => {
  await openOnchainZap(() => Promise.reject(new SignerSilentError('Signer timed out')), 50_000, value);
  if (form) await press(form);
  await reads(text);
  expect(screen.querySelector('[aria-label="Bitcoin payment QR code"]')).toBeTruthy();
  await press('Try again');
  await reads(form ?? text);
});

test('a large amount needs a second press again after another amount was chosen', async () => {
  await openOnchainZap(() => Promise.reject(new Error('Not now')));
  const choose = (amount: string) => {
    const chip = [...screen.querySelectorAll('label')].find(({ textContent }) => textContent === amount);
    act(() => chip?.querySelector('input')?.click());
  };
  await reads('Fee ≈');
  choose('$100');
  await press('Send $100');
  await reads('Tap again to send $100');
  choose('$5');
  choose('$100');
  await reads('Send $100');
  expect(screen.textContent).not.toContain('Tap again');
});

// This test comes last, because afterwards the page knows that the account can't sign.
test('a signer without Bitcoin support leads to the QR code, even if Lightning is available', async () => {
  await openOnchainZap(() =>
    Promise.reject(new PsbtUnsupportedError('Dein Remote-Signer kann kein Bitcoin senden. (Unsupported method)')),
  );
  await press('Send $');
  await reads("Your remote signer can't sign Bitcoin transactions.");
  expect(screen.querySelector('[aria-label="Bitcoin payment QR code"]')).toBeTruthy();
});
