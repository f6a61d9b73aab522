// What people do again and again in these tests.
import axe from 'axe-core';
import type { FileChooser, Locator, Page } from 'playwright-core';
import { expect, inject } from 'vitest';

/** Somebody whom the local network knows. */
export function member(name: string) {
  const found = inject('network').members.find((each) => each.name === name);
  if (!found) throw new Error(`The network has no ${name}`);
  return found;
}

/** Other tests keep the machine busy meanwhile. */
const PATIENCE_MS = 90_000;

/** From the landing page to the ways to log in. */
export async function openLogin(page: Page): Promise<void> {
  page.setDefaultTimeout(PATIENCE_MS);
  await page.goto(inject('network').app);
  await page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).click();
}

/** With a secret key or a signer's link, on the login screen. */
export async function enterKey(page: Page, keyOrLink: string): Promise<void> {
  await page.getByLabel('Secret key or bunker URI').fill(keyOrLink);
  await page.keyboard.press('Enter');
}

/** The address of the main chat, where everybody lands. */
export const mainChat = () => {
  const { app, communityId, mainChannelId } = inject('network');
  return `${app}/c/${communityId}/${mainChannelId}`;
};

/** From a fresh page to the main chat. */
export async function signIn(page: Page, keyOrLink: string): Promise<void> {
  await openLogin(page);
  await enterKey(page, keyOrLink);
  await page.waitForURL(mainChat());
}

/** Chooses from the menu of the account that is signed in. */
export async function chooseFromAccountMenu(page: Page, accountName: string | RegExp, item: string): Promise<void> {
  await page.getByRole('button', { name: accountName, exact: true }).and(page.locator('[aria-haspopup=menu]')).click();
  await page.getByRole('menuitem', { name: item }).click();
}

/** It stands in the channel column then. */
export async function followTopic(page: Page, name: string): Promise<void> {
  await page.getByRole('link', { name: 'Topics' }).first().click();
  await page.getByRole('article', { name }).getByRole('button', { name: 'Follow topic' }).click();
}

/** Beside the text box. The page has a menu of this name too. */
export const composerMenu = (page: Page) => page.locator('.composer-box').getByRole('button', { name: 'More options' });

/** Asks the open conversation to choose from two answers. */
export async function askPoll(page: Page, question: string, answers: readonly [string, string]): Promise<void> {
  await composerMenu(page).click();
  await page.getByRole('menuitem', { name: 'Poll' }).click();
  await page.getByRole('textbox', { name: 'Ask a question…' }).fill(question);
  for (const [at, answer] of answers.entries()) await page.getByLabel(`Option ${at + 1}`).fill(answer);
  await page.getByRole('button', { name: 'Publish poll' }).click();
}

/** For a message, by the menu beside its text box. */
export async function pickFiles(page: Page, files: Parameters<FileChooser['setFiles']>[0]): Promise<void> {
  await composerMenu(page).click();
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('menuitem', { name: 'Upload a file' }).click(),
  ]);
  await chooser.setFiles(files);
}

/** The others hear of it twice a minute, and whoever doesn't listen yet misses it. */
export async function typeUntilSeen(composer: Locator, reader: Page): Promise<void> {
  const isSeen = async () => {
    await composer.pressSequentially('Is ');
    return reader.getByRole('status', { name: 'Someone is typing' }).isVisible();
  };
  await expect.poll(isSeen, { timeout: PATIENCE_MS, interval: 500 }).toBe(true);
}

/** What axe finds and is meant as it is. */
const MEANT: readonly (readonly [rule: string, selector: string])[] = [
  // Menus and lists of completions belong to what has opened them, a handle to the panes beside it.
  ['region', '[data-radix-popper-content-wrapper], [data-autocomplete-dropdown], [role=separator]'],
  // An open menu keeps the focus, so nothing behind it can have it. Its primitive hides all that from readers.
  ['aria-hidden-focus', '[data-aria-hidden]'],
  ['page-has-heading-one', ':root:has([data-aria-hidden])'],
  // The arrow keys of the field scroll it.
  ['scrollable-region-focusable', '[data-autocomplete-dropdown] [role=listbox]'],
];

/** What keeps somebody from using the page as it stands, or only makes it harder. */
export async function pageFaults(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  return page.evaluate(async (meant) => {
    const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run({ elementRef: true });
    return violations.flatMap(({ id, nodes }) => {
      const isMeant = (element: Element | undefined) =>
        meant.some(([rule, selector]) => rule === id && element?.matches(selector));
      const places = nodes.filter(({ element }) => !isMeant(element)).map(({ target }) => target.join(' '));
      return places.length > 0 ? [`${id}: ${places.join(', ')}`] : [];
    });
  }, MEANT);
}
