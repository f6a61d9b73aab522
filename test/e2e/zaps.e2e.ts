// One member thanks another with money, with a wallet that doesn't always answer.
import type { Page } from 'playwright-core';
import { afterEach, expect, inject, test } from 'vitest';
import type { LightningScript } from '../network/lightning.ts';
import { openMemberPages } from './member-pages.ts';
import { mainChat, member } from './steps.ts';

const { arrive } = openMemberPages();
const service = () => inject('network').lightning;
const scriptWallets = (script: LightningScript = {}) =>
  fetch(`${service()}/script`, { method: 'POST', body: JSON.stringify(script) });
const payments = async () => (await (await fetch(`${service()}/paid`)).json()) as readonly string[];
afterEach(() => scriptWallets());

const article = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });

async function openZap(page: Page, text: string) {
  await article(page, text).hover();
  await article(page, text).getByRole('button', { name: 'Zap message' }).click();
  return page.getByRole('dialog', { name: 'Zap' });
}

test('thanks arrive once, and everybody sees them, also when the wallet falls silent and the page is closed', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  const say = async (text: string) => {
    await bob.getByRole('textbox', { name: 'Message #Chat' }).fill(text);
    await bob.keyboard.press('Enter');
  };
  await say('The mast stands again');
  await say('And the ladder is back');

  await alice.goto(`${inject('network').app}/settings#wallet`);
  await alice.getByLabel('Connection string').fill(member('alice').wallet);
  await alice.getByRole('button', { name: 'Connect', exact: true }).click();
  await alice.getByText('Wallet connected').waitFor();
  await alice.getByRole('button', { name: 'sats', exact: true }).click();
  await alice.goto(mainChat());

  const before = (await payments()).length;
  const first = await openZap(alice, 'The mast stands again');
  await first.getByRole('button', { name: 'Send 500 sats' }).click();
  await first.getByText('Bitcoin sent').waitFor();
  await first.getByRole('button', { name: 'Done' }).click();
  await article(bob, 'The mast stands again').getByRole('button', { name: '500 sats · 1 zap' }).waitFor();

  await scriptWallets({ silent: true, hidesPayments: true });
  await (await openZap(alice, 'And the ladder is back')).getByRole('button', { name: 'Send 500 sats' }).click();
  await expect.poll(async () => (await payments()).length - before, { timeout: 30_000 }).toBe(2);
  await alice.reload();
  const second = await openZap(alice, 'And the ladder is back');
  await second.getByText('Not known yet').waitFor();
  expect(await second.getByRole('button', { name: /^Send/ }).count()).toBe(0);
  await scriptWallets();
  await second.getByRole('button', { name: 'Check again' }).click();
  await second.getByText('Bitcoin sent').waitFor();
  await article(bob, 'And the ladder is back').getByRole('button', { name: '500 sats · 1 zap' }).waitFor();
  expect((await payments()).length - before).toBe(2);
});
