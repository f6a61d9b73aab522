// The free membership: activating it, showing it and giving it up.
import { npubEncode } from 'nostr-tools/nip19';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { DESK, openMemberPages, PHONE } from '../support/member-pages.ts';
import { enterKey, mainChat, member, pageFaults } from '../support/steps.ts';

/**
 * Takes members through the free membership in the browser: getting it, styling a name, cancelling
 * it, and passing it on by link. Each test lets one member act and then looks at the result from
 * the pages of others, so the later steps depend on messages and links made by the earlier ones.
 * `arrive` gives a page that is signed in as a member, `openPage` one without an account. `say`
 * posts the message whose look is examined, and `claim` ends the path of a gift for each receiver.
 */
const { arrive, openPage } = openMemberPages({ inOwnCommunity: true });
/**
 * The later property overrides the one from `DESK`, so it must stay behind the spread. A page with
 * these options allows motion, which the glow depends on.
 */
const LIVELY = { ...DESK, reducedMotion: 'no-preference' } as const;

const openPane = (page: Page) => page.goto(`${inject('network').app}/settings#sovra`);

/**
 * Goes to the channel itself, because its caller comes from the settings, where there is no
 * message box.
 */
async function say(page: Page, text: string): Promise<void> {
  await page.goto(mainChat());
  const composer = page.getByRole('textbox', { name: 'Message #Chat' });
  await composer.fill(text);
  await composer.press('Enter');
}

/** Whether the ring around the avatar beside a message glows. */
const hasGlow = (page: Page, text: string) =>
  page
    .getByRole('article')
    .filter({ hasText: text })
    .locator('[data-sovra-frame]')
    .first()
    .evaluate((ring) => getComputedStyle(ring).filter !== 'none');

test('other members see the Sovra style of a name, without a glow if they reduce effects', async () => {
  const page = await arrive('farid');
  await openPane(page);
  await page.getByRole('button', { name: 'Get Sovra for $0.00/month' }).click();
  await page.getByRole('button', { name: 'Pay $0.00' }).click();
  await page.getByText('Welcome to Sovra!').waitFor();
  // Limits the search to the section with this heading, so that `Gold` means the name style and
  // not a button elsewhere in the pane.
  const names = page.locator('section', { has: page.getByRole('heading', { name: 'Name style' }) });
  await names.getByRole('button', { name: 'Gold' }).click();
  await page.getByRole('button', { name: 'Save my look' }).click();
  await page.getByText('Looking fabulous').waitFor();
  // The button leaves the pane after saving. Waiting for that lets the check below see the pane at
  // rest.
  await page.getByRole('button', { name: 'Save my look' }).waitFor({ state: 'detached' });
  expect(await pageFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Chip in' }).click();
  await page.getByRole('img', { name: 'Bitcoin payment QR code' }).waitFor();
  await page.getByRole('button', { name: 'Monero', exact: true }).click();
  await page.getByRole('img', { name: 'Monero payment QR code' }).waitFor();
  await say(page, 'How do I look?');

  const reader = await arrive('greta', LIVELY);
  const message = reader.getByRole('article').filter({ hasText: 'How do I look?' });
  await message.getByRole('button', { name: 'Sovra' }).waitFor();
  expect(await message.locator('[data-sovra-name]').getAttribute('data-sovra-name')).toBe('gold');
  // Both pages show the same message at the same time, one with and one without a glow. The effect
  // thus follows the viewer's preference and not the author's.
  expect(await hasGlow(reader, 'How do I look?')).toBe(true);
  expect(await hasGlow(page, 'How do I look?')).toBe(false);
  const styledName = reader.locator('[data-sovra-name=gold]');
  // Finds the row in the member list by its gold name, which also proves that the style is shown
  // there and, one line later, in the dialog.
  await reader.getByRole('complementary', { name: 'Members' }).locator('button', { has: styledName }).click();
  await reader.getByRole('dialog').locator(styledName).first().waitFor();
  await reader.goto(`${inject('network').app}/settings#appearance`);
  // The context of this page still allows motion, so only the program's own switch can turn the
  // glow off.
  await reader.getByRole('switch', { name: 'Reduce effects' }).click();
  await reader.goto(mainChat());
  // `hasGlow` reads the style once and does not retry. The badge shows that the message has been
  // drawn with its style.
  await message.getByRole('button', { name: 'Sovra' }).waitFor();
  expect(await hasGlow(reader, 'How do I look?')).toBe(false);

  const own = page.getByRole('article').filter({ hasText: 'How do I look?' });
  await openPane(page);
  await page.getByRole('switch', { name: 'Show my Sovra badge' }).click();
  // The switch has to be off and usable again before the page is left, or the navigation could
  // overtake the change.
  await page.getByRole('switch', { name: 'Show my Sovra badge', checked: false, disabled: false }).waitFor();
  await page.goto(mainChat());
  // The gold name is awaited first because `count` does not wait. Zero badges then means that the
  // badge is hidden while the style stays, not that the message is still loading.
  await own.locator('[data-sovra-name=gold]').waitFor();
  expect(await own.getByRole('button', { name: 'Sovra' }).count()).toBe(0);
  await openPane(page);
  await page.getByRole('button', { name: 'Cancel Sovra' }).click();
  await page.getByText('A refund of $0.00 is on its way.').waitFor();
  await page.getByRole('button', { name: 'Get Sovra for $0.00/month' }).waitFor();
});

test('a gift link opens without an account, and several users can claim it', async () => {
  const giver = await arrive('ines');
  await openPane(giver);
  await giver.getByRole('button', { name: 'Gift Sovra' }).click();
  await giver.getByRole('button', { name: 'Copy link' }).click();
  // The label changes after the copying, so the clipboard is not read too early.
  await giver.getByRole('button', { name: 'Copied' }).waitFor();
  const link = await giver.evaluate(() => navigator.clipboard.readText());
  await giver.getByRole('button', { name: 'Send to a chat' }).click();
  await giver.getByRole('option', { name: /^Chat/ }).click();
  const composer = giver.getByRole('textbox', { name: 'Message #Chat' });
  // Choosing a chat only puts the link into the message box. It is sent by the Enter below, and
  // the second receiver later finds it in the channel as a card.
  await expect.poll(() => composer.inputValue()).toContain(link);
  await composer.press('Enter');
  await giver.goto(`${inject('network').app}/${npubEncode(member('greta').pubkey)}`);
  await giver.getByRole('button', { name: 'More actions' }).click();
  await giver.getByRole('menuitem', { name: 'Gift OSTREL Sovra' }).click();
  await expect.poll(() => giver.getByRole('textbox', { name: /^Message/ }).inputValue()).toContain(link);

  // This page has no account, so the gift must open, be previewed and pass `pageFaults` before any
  // login.
  const stranger = await openPage(PHONE);
  await stranger.goto(link);
  await stranger.getByText('Inês Duarte sent you a gift').waitFor();
  await stranger.getByRole('button', { name: 'Open your gift' }).last().click();
  await stranger.getByRole('button', { name: 'Candy' }).click();
  expect(await pageFaults(stranger)).toEqual([]);
  await stranger.getByRole('button', { name: 'Join OSTREL to claim' }).click();
  await enterKey(stranger, member('sven').nsec);
  // The link is not opened again after the login, so the program has to remember the gift while
  // the key is entered.
  await claim(stranger);

  // Uses the same link after Sven has claimed it: a claim must not use up the gift.
  const another = await arrive('greta');
  const card = another.getByRole('article').filter({ hasText: 'A gift from Inês Duarte' });
  await card.getByRole('link', { name: 'Open gift' }).click();
  await another.getByRole('button', { name: 'Open your gift' }).last().click();
  await claim(another);
  await another.getByRole('button', { name: 'Thank Inês Duarte' }).click();
  await expect
    .poll(() => another.getByRole('textbox', { name: /^Message/ }).inputValue())
    .toContain('Thanks for the Sovra!');
});

/**
 * Expects a page on which the gift is already open and a user is signed in. The text is only the
 * start of the sentence, which is enough for a partial match.
 */
async function claim(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Claim my Sovra' }).click();
  await page.getByText('You’re officially').waitFor();
}
