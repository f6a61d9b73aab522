// Steps that many tests share.
import axe from 'axe-core';
import type { FileChooser, Locator, Page } from 'playwright-core';
import { expect, inject } from 'vitest';
import { PATIENCE_MS } from './open-browser.ts';

/** A seeded user of the local network. */
export function member(name: string) {
  const found = inject('network').members.find((each) => each.name === name);
  if (!found) throw new Error(`The network has no ${name}`);
  return found;
}

/** Opens the login page from the landing page. */
export async function openLogin(page: Page): Promise<void> {
  page.setDefaultTimeout(PATIENCE_MS);
  await page.goto(inject('network').app);
  await page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).click();
}

/** Enters a secret key or a remote signer's link on the login page. */
export async function enterKey(page: Page, keyOrLink: string): Promise<void> {
  await page.getByLabel('Secret key or bunker URI').fill(keyOrLink);
  await page.keyboard.press('Enter');
}

/** The URL of the main chat, which opens after signing in. */
export const mainChat = () => {
  const { app, communityId, mainChannelId } = inject('network');
  return `${app}/c/${communityId}/${mainChannelId}`;
};

/** Signs in on a new page, and waits for the main chat. */
export async function signIn(page: Page, keyOrLink: string): Promise<void> {
  await openLogin(page);
  await enterKey(page, keyOrLink);
  await page.waitForURL(mainChat());
}

/**
 * Call this before loading another URL. A dialog that has just closed goes back in the history a moment later, which would
 * abort the load.
 */
export const dialogsClosed = (page: Page) =>
  page.waitForFunction(() => !(history.state as { sarvikBackGuard?: number } | null)?.sarvikBackGuard);

/** Picks an item from the menu of the signed-in account. */
export async function chooseFromAccountMenu(page: Page, accountName: string | RegExp, item: string): Promise<void> {
  await page.getByRole('button', { name: accountName, exact: true }).and(page.locator('[aria-haspopup=menu]')).click();
  await page.getByRole('menuitem', { name: item }).click();
}

/** Followed topics appear in the channel list. */
export async function followTopic(page: Page, name: string): Promise<void> {
  await page.getByRole('link', { name: 'Topics' }).first().click();
  await page.getByRole('article', { name }).getByRole('button', { name: 'Follow topic' }).click();
}

/** The menu beside the message box. The page has another with the same name. */
export const composerMenu = (page: Page) => page.locator('.composer-box').getByRole('button', { name: 'More options' });

/** Publishes a poll with two answers in the open conversation. */
export async function askPoll(page: Page, question: string, answers: readonly [string, string]): Promise<void> {
  await composerMenu(page).click();
  await page.getByRole('menuitem', { name: 'Poll' }).click();
  await page.getByRole('textbox', { name: 'Ask a question…' }).fill(question);
  for (const [at, answer] of answers.entries()) await page.getByLabel(`Option ${at + 1}`).fill(answer);
  await page.getByRole('button', { name: 'Publish poll' }).click();
}

/** Attaches files to a message, through the menu beside the message box. */
export async function pickFiles(page: Page, files: Parameters<FileChooser['setFiles']>[0]): Promise<void> {
  await composerMenu(page).click();
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('menuitem', { name: 'Upload a file' }).click(),
  ]);
  await chooser.setFiles(files);
}

/**
 * Types until the reader sees it. The signal is only sent twice a minute, and a page that isn't subscribed yet misses
 * it.
 */
export async function typeUntilSeen(composer: Locator, reader: Page): Promise<void> {
  const isSeen = async () => {
    await composer.pressSequentially('Is ');
    return reader.getByRole('status', { name: 'Someone is typing' }).isVisible();
  };
  await expect.poll(isSeen, { timeout: PATIENCE_MS, interval: 500 }).toBe(true);
}

/** Findings of axe that are intentional. */
const MEANT: readonly (readonly [rule: string, selector: string])[] = [
  // Menus and autocomplete lists belong to the element that opened them, and a resize handle to the panes beside it.
  ['region', '[data-radix-popper-content-wrapper], [data-autocomplete-dropdown], [role=separator]'],
  // The handle can load before the pane.
  ['region', ':has(> [role=separator]:only-child)'],
  // An open menu traps the focus, so nothing behind it can be focused. Its primitive hides the rest of the page from
  // screen readers.
  ['aria-hidden-focus', '[data-aria-hidden]'],
  ['page-has-heading-one', ':root:has([data-aria-hidden])'],
  // Muted and archived channels are faint, which some themes make fainter.
  ['color-contrast', 'a.opacity-60 > *'],
  // The field's arrow keys scroll the list.
  ['scrollable-region-focusable', '[data-autocomplete-dropdown] [role=listbox]'],
];

/** Accessibility problems that axe finds on the page in its current state. */
export async function pageFaults(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  return page.evaluate(async (meant) => {
    // Axe reports what the page contains now. A page that is still loading can change before axe has finished.
    const before = meant.map(([, selector]) => new Set<Element | undefined>(document.querySelectorAll(selector)));
    const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run({ elementRef: true });
    return violations.flatMap(({ id, nodes }) => {
      const isMeant = (element: Element | undefined) =>
        meant.some(
          ([rule, selector], index) => rule === id && (before[index]!.has(element) || element?.matches(selector)),
        );
      const places = nodes.filter(({ element }) => !isMeant(element)).map(({ target }) => target.join(' '));
      return places.length > 0 ? [`${id}: ${places.join(', ')}`] : [];
    });
  }, MEANT);
}
