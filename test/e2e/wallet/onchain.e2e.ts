// One member pays another on the Bitcoin blockchain, with a block explorer that doesn't always answer.
import { finalizeEvent } from 'nostr-tools/pure';
import { afterEach, expect, inject, test } from 'vitest';
import type { ExplorerScript } from '../../network/explorer.ts';
import { fixedBytes } from '../../network/seed-members.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { installExtension } from '../support/page-signers.ts';
import { publish } from '../support/publish.ts';
import { askPoll, chooseFromAccountMenu, dialogsClosed, mainChat, openLogin } from '../support/steps.ts';
import { articleOf, checkAgain, openZap, thankThroughFaults } from '../support/thank-through-faults.ts';

const { arrive, openPage, relayUrl } = openMemberPages();
const network = () => inject('network').lightning;
/**
 * Without an argument, the explorer goes back to answering normally.
 */
const scriptExplorer = (explorer: ExplorerScript = {}) =>
  fetch(`${network()}/explorer`, { method: 'POST', body: JSON.stringify(explorer) });
/**
 * Counts the transactions that spend something, and leaves out those without inputs. The count
 * covers the whole network, so tests compare it with one that they took before paying.
 */
const paymentCount = async () =>
  ((await (await fetch(`${network()}/transactions`)).json()) as readonly { readonly vin: unknown[] }[]).filter(
    ({ vin }) => vin.length > 0,
  ).length;
// The tests share the explorer, so one that fails halfway would otherwise leave its faults to the
// next.
afterEach(() => scriptExplorer());

/** Each attempt of a test needs a payer who still has all their coins. */
const payers = ['greta', 'farid', 'sven', 'amara', 'mateo', 'lin'];

/** One with a wrong last character, and one for the test network. */
const WRONG_ADDRESSES = ['bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t5', 'tb1qw508d6qejxtdg4y5r3zarvary0c5xw7kxpjzsx'];

// The first zap waits for a block, and the second loses the explorer's answer and then the page.
// After both, the same payer goes through a series of random reloads.
test('an on-chain zap counts once it is in a block, and is paid once even if the page reloads', async () => {
  const name = payers.shift()!;
  const [payer, bob] = await Promise.all([arrive(name), arrive('bob')]);
  const say = async (text: string) => {
    await bob.getByRole('textbox', { name: 'Message #Chat' }).fill(text);
    await bob.keyboard.press('Enter');
  };
  // The payer's name differs in each attempt, so a retry doesn't pick up the messages of an
  // earlier one.
  const [boat, oars] = [`The boat floats, ${name}`, `The oars are found, ${name}`];
  await say(boat);
  await say(oars);
  const before = await paymentCount();
  // Keeps the first payment out of a block, so that the test can look at the time in between.
  await scriptExplorer({ pausesBlocks: true });

  const first = await openZap(payer, boat, 'Bitcoin');
  await first.getByRole('button', { name: /^Fee ≈ \$/ }).waitFor();
  // At the rate of the next test, where $100 are 200k sats, these 10k sats are $5. The fee
  // accounts for the rest.
  await first.getByRole('button', { name: /^Send \$6\.\d\d$/ }).click();
  await first.getByText('Bitcoin sent').waitFor();
  await first.getByRole('button', { name: 'Done' }).click();
  // The payment is sent but not in a block yet, so the message must not show a zap, not even to
  // the payer.
  await articleOf(payer, boat).getByRole('button', { name: /zap$/ }).waitFor({ state: 'detached' });
  await scriptExplorer();
  for (const page of [payer, bob])
    await articleOf(page, boat).getByRole('button', { name: '10k sats · 1 zap' }).waitFor();

  await scriptExplorer({ silent: true });
  await (await openZap(payer, oars, 'Bitcoin')).getByRole('button', { name: /^Send/ }).click();
  // One for the boat and one for the oars. Waiting for it ensures that the payment has gone out
  // before the reload, although the page gets no answer from the explorer.
  await expect.poll(paymentCount, { timeout: 30_000 }).toBe(before + 2);
  await payer.reload();
  const second = await openZap(payer, oars, 'Bitcoin');
  await second.getByText('Not known yet').waitFor();
  // While the outcome is unknown, a send button would invite a second payment. `count` doesn't
  // wait, so the line above first makes sure that the dialog has settled.
  expect(await second.getByRole('button', { name: /^Send/ }).count()).toBe(0);
  await scriptExplorer();
  await checkAgain(second);
  await second.getByText('Bitcoin sent').waitFor();
  await second.getByRole('button', { name: 'Done' }).click();
  await articleOf(bob, oars).getByRole('button', { name: '10k sats · 1 zap' }).waitFor();
  // Still two, so neither the reload nor the check has paid again.
  expect(await paymentCount()).toBe(before + 2);

  await chooseFromAccountMenu(payer, new RegExp(`^${name}`, 'i'), 'Wallet');
  const wallet = payer.getByRole('dialog', { name: 'Wallet' });
  await wallet.getByText(/^0\.0097\d* BTC$/).waitFor();
  await wallet.getByText('Transactions').click();
  await wallet
    .getByText(/^-\$6\.\d\d$/)
    .first()
    .waitFor();
  // The open dialog would hide the messages from `getByRole`.
  await payer.keyboard.press('Escape');

  // Five more payments, one for each fault, starting with none. Each script is in force while the
  // payment is sent, and is lifted after the reload.
  await thankThroughFaults(payer, {
    method: 'Bitcoin',
    faults: [{}, { lies: true }, { refuse: 'min relay fee not met' }, { delayMs: 2_000 }, { silent: true }],
    script: scriptExplorer,
    countPayments: paymentCount,
    say,
  });
});

test('an on-chain zap of 100 dollars needs a second press, and explorers are asked in the order set', async () => {
  const name = payers.shift()!;
  const [payer, bob] = await Promise.all([arrive(name), arrive('bob')]);
  const question = `Slate or thatch, ${name}?`;
  await askPoll(bob, question, ['Slate', 'Thatch']);
  const before = await paymentCount();
  const dialog = await openZap(payer, question, 'Bitcoin');
  await dialog.getByRole('radio', { name: '$100' }).click();
  // The second click of a double click comes too soon to be a decision, so it must not confirm the
  // payment.
  await dialog.getByRole('button', { name: /^Send \$10\d/ }).dblclick();
  const again = dialog.getByRole('button', { name: /^Tap again to send \$10\d/ });
  await again.waitFor();
  // The button for the second press is visible by now, so an unchanged count shows that the double
  // click has only armed it.
  expect(await paymentCount()).toBe(before);
  await again.click();
  await dialog.getByText('Bitcoin sent').waitFor();
  await dialog.getByRole('button', { name: 'Done' }).click();

  const [own, absent] = [`${network()}/api`, `${network()}/absent`];
  await dialogsClosed(payer);
  await payer.goto(`${inject('network').app}/settings#wallet`);
  await payer.getByRole('textbox', { name: 'Add an explorer' }).fill(absent);
  await payer.keyboard.press('Enter');
  // A new explorer is added at the end, so the last of these buttons moves it above the one that
  // works.
  await payer.getByRole('button', { name: 'Move up' }).last().click();
  const asked: string[] = [];
  // Listens only after the order has changed. The pattern keeps what precedes the address, so
  // `…/api/address/abc` gives `…/api`, and other requests are ignored.
  payer.on('request', (request) => {
    const [api] = /^.*(?=\/address\/\w+$)/.exec(request.url()) ?? [];
    if (api) asked.push(api);
  });
  await payer
    .getByRole('link', { name: 'Back' })
    .or(payer.getByRole('button', { name: 'Back' }))
    .first()
    .click();
  await chooseFromAccountMenu(payer, new RegExp(`^${name}`, 'i'), 'Wallet');
  await payer
    .getByRole('dialog', { name: 'Wallet' })
    .getByText(/^\$39\d\.\d\d$/)
    .waitFor();
  // The balance is visible by now, so both have been asked. Later requests may follow, so only the
  // first two count.
  expect(asked.slice(0, 2)).toEqual([absent, own]);
  await articleOf(bob, question).getByRole('button', { name: '200k sats · 1 zap' }).waitFor();
});

test('a user who can’t sign a Bitcoin payment gets a QR code, and can choose another payment method', async () => {
  // 95 characters beginning with 4, like a standard Monero address.
  const monero = `4${'8'.repeat(94)}`;
  const targets = {
    kind: 10_133,
    created_at: Math.floor(Date.now() / 1000),
    tags: [['payto', 'monero', monero]],
    content: '',
  };
  // Published before Yuki signs in. Ines needs it at the end, to have a second payment method to
  // switch to.
  await publish(relayUrl(), finalizeEvent(targets, fixedBytes('yuki')));
  const yuki = await arrive('yuki');
  await chooseFromAccountMenu(yuki, /^Yuki/, 'Edit profile');
  const profile = yuki.getByRole('dialog', { name: 'Settings' });
  await profile.getByRole('button', { name: 'More' }).click();
  await profile.getByRole('button', { name: 'Add method' }).click();
  await yuki.getByRole('menuitem', { name: 'Bitcoin' }).click();
  for (const wrong of WRONG_ADDRESSES) {
    await profile.getByRole('textbox', { name: 'Bitcoin address' }).fill(wrong);
    // The message quotes the address, so the error about the first can't pass for one about the
    // second.
    await profile.getByText(`"${wrong}" doesn't look like a valid Bitcoin address`).waitFor();
  }
  await yuki.goto(mainChat());
  await yuki.getByRole('textbox', { name: 'Message #Chat' }).fill('My telescope is for all of you');
  await yuki.keyboard.press('Enter');
  const ines = await openPage();
  await installExtension(ines.context(), fixedBytes('ines'));
  await openLogin(ines);
  await ines.getByRole('button', { name: 'Log in with Extension' }).click();
  const dialog = await openZap(ines, 'My telescope is for all of you', 'Bitcoin');
  await dialog.getByText("Your browser extension can't sign Bitcoin transactions.").waitFor();
  await dialog.getByRole('img', { name: 'Bitcoin payment QR code' }).waitFor();
  // Closes the dialog, because `openZap` starts from the message again.
  await dialog.getByRole('button', { name: 'Done' }).click();
  await openZap(ines, 'My telescope is for all of you', 'Monero');
  // The locator is looked up anew at each use, so it also finds the dialog that has just been
  // opened.
  await dialog.getByRole('img', { name: 'Monero payment QR code' }).waitFor();
});
