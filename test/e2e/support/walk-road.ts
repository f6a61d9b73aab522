// A community's main use, from the invite to the next day. Runs with any relay and any way to sign in.
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { expect } from 'vitest';
import { drawPortrait } from '../../network/portrait.ts';
import { mainChat, member, pickFiles, signIn } from './steps.ts';

export interface Road {
  readonly inviteUrl: string;
  /** A device that has never seen the community. */
  openDevice(browser: Browser): Promise<BrowserContext>;
}

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
export const messageOf = (page: Page, text: string) =>
  conversation(page).getByRole('article').filter({ hasText: text });
const composer = (page: Page) => page.getByRole('textbox', { name: /^Message / });

export async function say(text: string, from: Page, ...readers: readonly Page[]): Promise<void> {
  await composer(from).fill(text);
  await composer(from).press('Enter');
  for (const reader of readers) await messageOf(reader, text).first().waitFor();
}

/** Signs in as a member on a new device, and opens the main chat. */
export async function arrive(browser: Browser, road: Road, name: string): Promise<Page> {
  const page = await (await road.openDevice(browser)).newPage();
  await signIn(page, member(name).nsec);
  await composer(page).waitFor();
  return page;
}

/**
 * A new user joins by the link, talks to the owner and Greta, is there when Greta is banned, and comes back later.
 * `enter` signs the user in, starting from the login page.
 */
export async function walkRoad(browser: Browser, road: Road, enter: (page: Page) => Promise<void>): Promise<void> {
  const device = await road.openDevice(browser);
  const page = await device.newPage();
  await page.goto(road.inviteUrl);
  await page.getByRole('button', { name: 'Sign in to accept' }).click();
  await enter(page);
  await messageOf(page, 'The map has fourteen balconies').first().waitFor();

  const [owner, greta] = [await arrive(browser, road, 'owner'), await arrive(browser, road, 'greta')];
  await say('I have come by the link.', page, owner, greta);
  await say('Welcome to the roof!', owner, page, greta);
  await sendPicture(page, owner);
  await sendDm(page, owner);

  await ban(owner, 'Greta');
  await greta.getByRole('heading', { name: 'You are banned' }).waitFor();
  await page.goto(mainChat());
  await say('Now we are among ourselves.', owner, page);
  await say('I hear you.', page, owner);

  await page.close();
  await say('You have missed the sunset.', owner);
  const nextDay = await device.newPage();
  await nextDay.goto(mainChat());
  await messageOf(nextDay, 'You have missed the sunset.').waitFor();
}

async function sendPicture(from: Page, to: Page): Promise<void> {
  await pickFiles(from, { name: 'view.png', mimeType: 'image/png', buffer: Buffer.from(drawPortrait('view')) });
  await composer(from).fill('This is my view.');
  await from.getByRole('button', { name: 'Send message' }).click();
  const received = messageOf(to, 'This is my view.');
  // Pictures from new members are only loaded on request.
  await received.getByRole('button', { name: 'Load' }).click();
  // Avatars are smaller than this.
  const isShown = (pictures: Element[]) =>
    pictures.some((picture) => (picture as HTMLImageElement).naturalWidth > 0 && picture.clientWidth > 60);
  await expect.poll(() => received.locator('img').evaluateAll(isShown)).toBe(true);
}

/** Sends the owner a direct message, and waits for the answer. */
export async function sendDm(from: Page, owner: Page): Promise<void> {
  await from.getByRole('link', { name: /^Direct messages/ }).click();
  await from.getByRole('complementary').getByRole('button', { name: 'New message' }).click();
  const search = from.getByRole('searchbox', { name: /^Search a name/ });
  await search.fill('Oona');
  await from.locator('main').getByRole('button', { name: /^Oona/ }).waitFor();
  await search.press('Enter');
  await say('Where is the ladder?', from, from);

  await owner.getByRole('link', { name: /^Direct messages/ }).click();
  // The message is listed as a request until the owner's device knows that the sender is a member.
  const conversation = owner.getByRole('link', { name: /Where is the ladder\?/ });
  const requests = owner.getByRole('button', { name: /^Message requests/ });
  await conversation.or(requests).first().waitFor();
  if (!(await conversation.isVisible())) await requests.click();
  await conversation.click();
  await say('Behind the door.', owner, owner);
  const answer = messageOf(from, 'Behind the door.').first();
  // With an external signer, the user has to allow decryption first.
  const consent = from.getByRole('button', { name: 'Decrypt my messages' });
  await answer.or(consent).first().waitFor();
  if (!(await answer.isVisible())) await consent.click();
  await answer.waitFor();
  await owner.goto(mainChat());
}

export async function ban(owner: Page, name: string): Promise<void> {
  await owner
    .getByRole('article')
    .getByRole('button', { name: new RegExp(`^${name}`) })
    .last()
    .click();
  await owner.getByRole('button', { name: 'More actions' }).click();
  await owner.getByRole('menuitem', { name: 'Moderation' }).click();
  await owner.getByRole('menuitem', { name: /^Ban/ }).click();
  const isDone = owner.getByText('They are silenced for everyone in this community.');
  // The page may have just opened, with the member list still loading.
  const attempt = async () => {
    const confirm = owner.getByRole('dialog').getByRole('button', { name: 'Ban member' });
    if (await confirm.isEnabled({ timeout: 100 }).catch(() => false)) await confirm.click();
    return isDone.isVisible();
  };
  await expect.poll(attempt, { timeout: 90_000, interval: 1_000 }).toBe(true);
}
