// One member zaps another, with a wallet that doesn't always answer.
import type { Page } from 'playwright-core';
import { afterEach, expect, inject, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { connectWallet } from '#src/wallet/connections/wallet-client.ts';
import { parseWalletUri } from '#src/wallet/connections/wallet-uri.ts';
import type { LightningScript } from '../../network/lightning.ts';
import { everythingStored } from '../support/everything-stored.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { askPoll, chooseFromAccountMenu, enterKey, mainChat, member, signIn } from '../support/steps.ts';
import { articleOf, checkAgain, openZap, thankThroughFaults } from '../support/thank-through-faults.ts';

const { arrive, openPage } = openMemberPages();
const service = () => inject('network').lightning;
const scriptWallets = (script: LightningScript = {}) =>
  fetch(`${service()}/script`, { method: 'POST', body: JSON.stringify(script) });
const payments = async () => (await (await fetch(`${service()}/paid`)).json()) as readonly string[];
afterEach(() => scriptWallets());

async function connect(page: Page, name: string): Promise<void> {
  await page.goto(`${inject('network').app}/settings#wallet`);
  await page.getByLabel('Connection string').fill(member(name).wallet);
  await page.getByRole('button', { name: 'Connect', exact: true }).click();
  await page.getByText('Wallet connected').waitFor();
}

/** A browser extension that pays from the member's wallet. */
async function installBrowserWallet(page: Page, name: string): Promise<void> {
  vi.stubGlobal('WebSocket', WebSocket);
  const wallet = connectWallet(parseWalletUri(member(name).wallet)!);
  onTestFinished(() => {
    wallet.close();
    vi.unstubAllGlobals();
  });
  await page.exposeFunction('payInvoice', (invoice: string) => wallet.request('pay_invoice', { invoice }));
  await page.addInitScript(() => {
    const { payInvoice: sendPayment } = globalThis as unknown as { payInvoice: (invoice: string) => Promise<object> };
    Object.assign(globalThis, { webln: { enable: async () => {}, sendPayment } });
  });
}

test('a zap is paid once and shown to all members, even if the wallet is silent and the page reloads', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  const say = async (text: string) => {
    await bob.getByRole('textbox', { name: 'Message #Chat' }).fill(text);
    await bob.keyboard.press('Enter');
  };
  await say('The mast stands again');
  await say('And the ladder is back');

  await connect(alice, 'alice');
  await alice.getByRole('button', { name: 'sats', exact: true }).click();
  await alice.goto(mainChat());

  const before = (await payments()).length;
  await scriptWallets({ wrongAmount: true });
  const first = await openZap(alice, 'The mast stands again', 'Lightning');
  await first.getByRole('button', { name: 'Send 500 sats' }).click();
  await alice.getByText('The wallet service returned a mismatched invoice.').first().waitFor();
  expect(await payments()).toHaveLength(before);
  await scriptWallets();
  await first.getByRole('button', { name: 'Send 500 sats' }).click();
  await first.getByText('Bitcoin sent').waitFor();
  await first.getByRole('button', { name: 'Done' }).click();
  await articleOf(bob, 'The mast stands again').getByRole('button', { name: '500 sats · 1 zap' }).waitFor();

  await scriptWallets({ silent: true, hidesPayments: true });
  await (
    await openZap(alice, 'And the ladder is back', 'Lightning')
  )
    .getByRole('button', { name: 'Send 500 sats' })
    .click();
  await expect.poll(async () => (await payments()).length - before, { timeout: 30_000 }).toBe(2);
  await alice.reload();
  const second = await openZap(alice, 'And the ladder is back', 'Lightning');
  await second.getByText('Not known yet').waitFor();
  expect(await second.getByRole('button', { name: /^Send/ }).count()).toBe(0);
  await scriptWallets();
  await checkAgain(second);
  await second.getByText('Bitcoin sent').waitFor();
  await second.getByRole('button', { name: 'Done' }).click();
  await articleOf(bob, 'And the ladder is back').getByRole('button', { name: '500 sats · 1 zap' }).waitFor();
  expect((await payments()).length - before).toBe(2);

  await thankThroughFaults(alice, {
    method: 'Lightning',
    faults: [
      {},
      { lies: true },
      { refuse: 'INSUFFICIENT_BALANCE' },
      { delayMs: 2_000 },
      { silent: true, hidesPayments: true },
    ],
    script: scriptWallets,
    countPayments: async () => (await payments()).length,
    say,
  });
});

test('a browser wallet can zap a poll, and pays an invoice in a message after a confirmation', async () => {
  const farid = await openPage();
  await installBrowserWallet(farid, 'farid');
  const [bob] = await Promise.all([arrive('bob'), signIn(farid, member('farid').nsec)]);
  await askPoll(bob, 'Rope or chain?', ['Rope', 'Chain']);
  const before = (await payments()).length;
  const zap = await openZap(farid, 'Rope or chain?', 'Lightning');
  await zap.getByRole('button', { name: 'Edit Amount' }).click();
  await zap.getByRole('spinbutton').fill('100');
  await zap.getByRole('button', { name: /^Send \$100/ }).focus();
  for (let repeats = 0; repeats < 4; repeats++) await farid.keyboard.down('Enter');
  await farid.keyboard.up('Enter');
  await zap.getByRole('button', { name: /^Tap again to send \$100/ }).waitFor();
  expect(await payments()).toHaveLength(before);
  await zap.getByRole('radio', { name: '$0.50' }).click();
  await zap.getByRole('button', { name: 'Send $0.50' }).click();
  await zap.getByText('Bitcoin sent').waitFor();
  await zap.getByRole('button', { name: 'Done' }).click();
  await articleOf(bob, 'Rope or chain?').getByRole('button', { name: '1k sats · 1 zap' }).waitFor();

  const bill = await fetch(`${service()}/pay/bob/invoice?amount=2100000`);
  const { pr } = (await bill.json()) as { readonly pr: string };
  await bob.getByRole('textbox', { name: 'Message #Chat' }).fill(`The rope: ${pr}`);
  await bob.keyboard.press('Enter');
  const message = articleOf(farid, 'The rope:');
  await message.getByRole('button', { name: 'Pay', exact: true }).dblclick();
  await message.getByRole('button', { name: 'Confirm 2.1k sats?' }).click();
  await message.getByRole('button', { name: 'Paid ✓' }).waitFor();
  expect((await payments()).length - before).toBe(2);
});

test('a wallet’s secret is never stored in plain text, and is deleted when its account logs out', async () => {
  const page = await arrive('ines');
  await connect(page, 'ines');
  const { pubkey, wallet } = member('ines');
  const holdsWallet = async () => (await everythingStored(page)).includes(`ostrel:nwc-connections:${pubkey}`);
  const secret = new URL(wallet).searchParams.get('secret')!;
  expect([await holdsWallet(), (await everythingStored(page)).includes(secret)]).toEqual([true, false]);

  /** Switching accounts loads the page again. */
  const arriveAs = (name: string) =>
    page.getByRole('button', { name, exact: true }).and(page.locator('[aria-haspopup=menu]')).waitFor();
  await page.goto(mainChat());
  await chooseFromAccountMenu(page, 'Inês Duarte', 'Add another account');
  await enterKey(page, member('greta').nsec);
  await chooseFromAccountMenu(page, 'Greta Holm', 'Inês Duarte');
  await arriveAs('Inês Duarte');
  expect(await holdsWallet()).toBe(true);
  await chooseFromAccountMenu(page, 'Inês Duarte', 'Log out');
  await arriveAs('Greta Holm');
  expect(await holdsWallet()).toBe(false);
});
