// Polls, bot commands and custom emoji between two members.
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { memberNamed } from '../../network/seed-members.ts';
import { PATIENCE_MS } from '../support/open-browser.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { composerMenu, member, signIn } from '../support/steps.ts';

/**
 * The browser and the relays are opened once, while the module loads, and shared by all tests
 * here. What keeps the tests apart is the pair of hooks below: new contexts before each test,
 * closed contexts and a network reset after it.
 */
const { browser, network } = await openOwnRelays();
let alice: Page;
let bob: Page;
beforeEach(async () => {
  // Promise.all keeps the order of the names, so Alice's page comes first even if Bob has signed
  // in sooner. The cast is needed because map gives an array of unknown length, not a pair.
  [alice, bob] = (await Promise.all(
    ['alice', 'bob'].map(async (name) => {
      const page = await (await network.openDevice(browser, { viewport: { width: 1440, height: 900 } })).newPage();
      await signIn(page, member(name).nsec);
      return page;
    }),
  )) as [Page, Page];
});
afterEach(async () => {
  // The contexts are closed before the reset, so that no open page is still using the network
  // while it is being reset.
  await Promise.all(browser.contexts().map((context) => context.close()));
  network.reset();
});

/**
 * Without exact, a name also matches as a part of a longer one: 'Stickers' would find 'Emoji /
 * Stickers' too, and a click on two matches fails.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const article = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });

test('a member can create a poll, and votes are counted for all', async () => {
  await composerMenu(alice).click();
  await alice.getByRole('menuitem', { name: 'Poll' }).click();
  await alice.getByRole('textbox', { name: 'Ask a question…' }).fill('Soup or bread?');
  // The spaces around the word are deliberate: the option is looked up as 'Soup' later on. With
  // one option filled in, the poll can't be published yet.
  await alice.getByLabel('Option 1').fill(' Soup ');
  expect(await button(alice, 'Publish poll').isDisabled()).toBe(true);
  await alice.getByLabel('Option 2').fill('Bread');
  await button(alice, 'Publish poll').click();

  const [asked, seen] = [article(alice, 'Soup or bread?'), article(bob, 'Soup or bread?')];
  await seen.getByRole('radio', { name: 'Bread' }).check();
  await seen.getByRole('button', { name: 'Vote' }).click();
  // Alice votes after Bob's vote has reached her, so the count passes through 1 before it gets to
  // 2. The match is exact because '1 vote' is also a part of texts like '11 votes'.
  await asked.getByText('1 vote', { exact: true }).waitFor();
  await asked.getByRole('radio', { name: 'Soup' }).check();
  await asked.getByRole('button', { name: 'Vote' }).click();
  await seen.getByText('2 votes').waitFor();
  // One vote of two for each option makes 50% each. allInnerTexts doesn't wait, so it has to come
  // after the wait for the second vote.
  expect(await seen.getByRole('listitem').allInnerTexts()).toEqual(['Soup\n50%', 'Bread\n50%']);
  await alice.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
});

test('a bot command can be found, filled in and sent by keyboard', async () => {
  const commands = bob.getByRole('menuitem', { name: 'Commands' });
  // Bots are found a moment after the page has loaded, and an open menu doesn't change.
  const isOffered = async () => {
    await composerMenu(bob).click();
    const isShown = await commands.waitFor({ timeout: 2_000 }).then(
      () => true,
      () => false,
    );
    if (!isShown) await bob.keyboard.press('Escape');
    return isShown;
  };
  await expect.poll(isOffered, { timeout: PATIENCE_MS }).toBe(true);
  await commands.click();
  // From here on the keys go to whatever has the focus. Each Enter is preceded by a wait for the
  // expected option, because an early Enter would act on a list that isn't there yet.
  await bob.keyboard.type('win');
  await bob.getByRole('option', { name: '/wind' }).waitFor();
  await bob.keyboard.press('Enter');
  await bob.getByRole('option', { name: 'knots' }).waitFor();
  await bob.keyboard.press('Enter');
  await bob.keyboard.type('ali');
  await bob.getByRole('option', { name: 'Alice' }).waitFor();
  await bob.keyboard.press('Enter');
  await bob.keyboard.type('For the "big" dish');
  await bob.keyboard.press('Enter');

  const run = article(alice, 'ran /wind with Kettle');
  await run.click({ button: 'right' });
  await alice.getByRole('menuitem', { name: 'Advanced' }).click();
  await alice.getByRole('menuitem', { name: 'View event JSON' }).click();
  const json = await alice.getByRole('dialog', { name: 'Event JSON' }).locator('pre').innerText();
  await alice.keyboard.press('Escape');
  const rumor = JSON.parse(json) as { readonly content: string; readonly tags: readonly string[][] };
  // Alice was picked by name, but is sent as her npub. The last argument contains spaces and
  // quotes, so it is wrapped in quotes, with a backslash before each inner one: "For the \"big\"
  // dish".
  expect(rumor.content).toMatch(/^\/wind knots npub1\w+ "For the \\"big\\" dish"$/);
  expect(rumor.tags).toContainEqual(['bot', memberNamed('kettle').pubkey]);
});

test('emoji of an added pack can be used in messages and as stickers', async () => {
  await bob.getByRole('link', { name: 'spare-parts' }).click();
  await button(bob, ':mast: emoji').click();
  await bob.getByRole('dialog', { name: ':mast:' }).getByRole('button', { name: 'Add' }).click();
  // The dialog is closed after it has confirmed the addition, so that closing can't get ahead of
  // it.
  await bob.getByRole('dialog', { name: ':mast:' }).getByText('Added').waitFor();
  await bob.keyboard.press('Escape');

  const box = bob.getByRole('textbox', { name: 'Message #spare-parts' });
  // The message box learns of the pack a moment later.
  await box.pressSequentially('Look at the :mast');
  await bob.getByRole('option', { name: 'mast' }).first().waitFor();
  // The suggestion served as a sign that the pack is known. It isn't chosen: fill replaces the
  // whole text with one that has the complete shortcode.
  await box.fill('Look at the :mast: up there');
  await box.press('Enter');
  await button(bob, 'Emoji / Stickers').click();
  await button(bob, 'Stickers').click();
  await button(bob, 'cloud').click();
  await button(bob, 'Send message').click();

  await alice.getByRole('link', { name: 'spare-parts' }).click();
  await article(alice, 'Look at the').getByRole('img', { name: ':mast:' }).waitFor();
  // The last picture of the last message is taken, because other pictures such as the emoji above
  // also match. naturalWidth is 0 until a picture has loaded, so reaching 128 shows that the
  // sticker's file has arrived, not just its element.
  const sticker = alice.getByRole('article').last().locator('img').last();
  await expect.poll(() => sticker.evaluate((image) => (image as HTMLImageElement).naturalWidth)).toBe(128);
});
