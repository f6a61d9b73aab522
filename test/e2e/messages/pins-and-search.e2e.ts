// Pinned messages of a channel, and the search across all channels.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { pageFaults } from '../support/steps.ts';

const { arrive } = openMemberPages({ inOwnCommunity: true });

/**
 * Matches part of the text, so several articles can fit. Callers that need a single one add
 * `last()`.
 */
const messageWith = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });
/**
 * Gives no items while the region is closed or gone, so counting is possible at any time.
 */
const pins = (page: Page) => page.getByRole('region', { name: 'Pinned messages' }).getByRole('listitem');

async function choose(page: Page, message: string, action: string): Promise<void> {
  await messageWith(page, message).last().click({ button: 'right' });
  // The exact name is essential: "Unpin message" contains "pin message", and a loose match ignores
  // case.
  await page.getByRole('menuitem', { name: action, exact: true }).click();
}

test('all members see a message that staff pin, with its proof, until it is unpinned', async () => {
  const [owner, greta] = await Promise.all([arrive('owner'), arrive('greta', PHONE)]);
  const [first, second] = ['I bring the long cable', 'I sanded the handle'];
  await choose(owner, first, 'Pin message');
  await choose(owner, second, 'Pin message');
  await owner.getByRole('button', { name: 'Show pinned messages' }).click();
  await expect.poll(() => pins(owner).count()).toBe(2);

  // On the phone, the pins are reached through a menu instead of a button of their own.
  await greta.getByRole('button', { name: 'More options' }).first().tap();
  await greta.getByRole('menuitem', { name: 'Show pinned messages' }).tap();
  await expect.poll(() => pins(greta).count()).toBe(2);
  await pins(greta)
    .filter({ hasText: first })
    .getByRole('img', { name: /^Proven/ })
    .waitFor();
  // Checked after both pins have appeared, since a count of zero would also be true of an empty
  // list.
  expect(await pins(greta).getByRole('button', { name: 'Unpin' }).count()).toBe(0);
  expect(await pageFaults(greta)).toEqual([]);

  await choose(owner, first, 'Unpin message');
  // Greta's list stays open and isn't reloaded, so the change has to reach her live.
  await pins(greta).filter({ hasText: first }).waitFor({ state: 'detached' });
  // With two pins left, "Unpin" would match two buttons and the click would fail. The same goes
  // for Greta's list, where the wait above leaves one item.
  await expect.poll(() => pins(owner).count()).toBe(1);
  await pins(owner).getByRole('button', { name: 'Unpin' }).click();
  await pins(greta).waitFor({ state: 'detached' });
});

test('the search with its filters can be used by keyboard, and leads to a message and back', async () => {
  const page = await arrive('yuki');
  // Pressed, not clicked: from here to the end, the test uses no pointer.
  await page.getByRole('button', { name: 'Search messages' }).press('Enter');
  const field = page.getByRole('textbox', { name: 'Search messages' });
  await page.getByRole('listbox', { name: 'Search options' }).waitFor();
  const results = page.getByRole('status').filter({ hasText: /^\d+ results?$/ });
  // Looks only inside the region of results, as the same message can also stand in the chat.
  const found = (text: string) =>
    page
      .getByRole('region', { name: /results?$/ })
      .getByRole('article')
      .filter({ hasText: text });
  // A filter that has been accepted turns into a chip, recognised by its button for removal.
  const chip = (name: string) => page.getByRole('button', { name: `Remove ${name}`, exact: true });
  const option = (name: string | RegExp) => page.getByRole('option', { name, exact: true });

  // Tab completes "fr" to the filter for authors, and what is typed next is the name to look for.
  await page.keyboard.type('fr');
  await page.keyboard.press('Tab');
  await page.keyboard.type('farid');
  // Enter takes the suggestion, so the option has to be there before the key is pressed.
  await option('Farid').waitFor();
  await page.keyboard.press('Enter');
  await chip('Farid').waitFor();
  await page.keyboard.type('in:cha');
  await option('Chat').waitFor();
  await page.keyboard.press('Enter');
  // The space after each date ends that filter. Both leave the field, which keeps just "cable" as
  // the text to search for.
  await page.keyboard.type('after:2020-01-01 before:2099-01-01 cable');
  await chip('date').waitFor();
  expect(await field.inputValue()).toBe('cable');
  await results.waitFor();
  await found('I bring the long cable').waitFor();

  // Kept to check that going back leads to the same search.
  const address = page.url();
  const jump = page.getByRole('button', { name: 'Jump to this message' }).first();
  // The first Enter moves the focus from the field to the first result's button, the second one
  // activates it. The poll between them matters: pressed too early, the second Enter would still
  // go to the field.
  await page.keyboard.press('Enter');
  await expect.poll(() => jump.evaluate((button) => button === document.activeElement)).toBe(true);
  await page.keyboard.press('Enter');
  await page.waitForURL(/\/m\/[0-9a-f]{64}$/);
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  await messageWith(page, 'I bring the long cable').waitFor();
  await page.goBack();
  await page.waitForURL(address);
  // The locator is looked up anew each time, so it also finds the button if the results were drawn
  // again. The focus has to return to it, or keyboard users would lose their place.
  await expect.poll(() => jump.evaluate((button) => button === document.activeElement)).toBe(true);

  await field.press('Escape');
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  await page.getByRole('button', { name: 'Search messages' }).press('Enter');
  await page.keyboard.type('has:im');
  await option('image').waitFor();
  // Tab accepts a suggested value here, as Enter did above.
  await page.keyboard.press('Tab');
  await chip('Images').waitFor();
  await found('Talk to him if you miss the sea').waitFor();
  // No space follows this date, so it stays a suggestion until Enter accepts it. The filter for
  // images still applies, and together they match nothing.
  await page.keyboard.type('before:2020-01-01');
  await option(/2020/).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('No messages found').waitFor();
});
