// Profiles: users edit their own, and everybody else sees the change.
import type { Locator, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { chooseFromAccountMenu, member, pageFaults } from '../support/steps.ts';

/**
 * Changes, opens and shares profiles, and checks them on the page of whoever looks at them.
 * `profileOf` finds the dialog that all three tests examine, and `openProfile` reaches it from a
 * message. The first test keeps two members online at once, so changes have to arrive while the
 * observer's page is running. The others cover the phone layout with its history, and links that
 * lead straight to a profile.
 */
const { arrive, openPage } = openMemberPages({ inOwnCommunity: true });

/**
 * Names match in part and without regard to case by default. `exact` keeps dialogs such as `Crop
 * Profile Picture` out.
 */
const profileOf = (page: Page) => page.getByRole('dialog', { name: 'Profile', exact: true });

/**
 * Takes two clicks: the name beside the newest message of that member opens a small card, and its
 * button opens the full profile. The member must have written something in the open channel.
 */
async function openProfile(page: Page, name: string): Promise<void> {
  await page.getByRole('article').getByRole('button', { name, exact: true }).last().click();
  await page.getByRole('button', { name: 'View profile', exact: true }).click();
  await profileOf(page).getByRole('heading', { name }).waitFor();
}

/** Waits until the focus has returned, or the next key press would go elsewhere. */
const hasFocus = (target: Locator) =>
  expect.poll(() => target.evaluate((element) => element === document.activeElement)).toBe(true);

/** A PNG of 300 by 200 pixels. */
async function pictureOf(page: Page): Promise<Buffer> {
  // Only plain data can leave the page, so the bytes travel as an array of numbers and become a
  // buffer outside. `convertToBlob` makes a PNG unless told otherwise.
  const bytes = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(300, 200);
    canvas.getContext('2d')?.fillRect(0, 0, 150, 200);
    return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())];
  });
  return Buffer.from(bytes);
}

test('another member sees a new name, avatar and profile field without a reload', async () => {
  // Bob is online before anything changes and his page is never reloaded, so what he sees later
  // has reached him live.
  const [farid, bob] = await Promise.all([arrive('farid'), arrive('bob')]);
  await chooseFromAccountMenu(farid, /^Farid/, 'Edit profile');
  const settings = farid.getByRole('dialog', { name: 'Settings' });
  await settings.getByRole('textbox', { name: 'Name' }).fill('Farid of the long cable');
  await settings.getByRole('button', { name: 'Change avatar' }).click();
  // The wait starts before the click that opens the chooser, or the event could pass unnoticed.
  const choosing = farid.waitForEvent('filechooser');
  await farid.getByRole('menuitem', { name: 'Change avatar' }).click();
  await (await choosing).setFiles({ name: 'photo.png', mimeType: 'image/png', buffer: await pictureOf(farid) });
  await farid.getByRole('dialog', { name: 'Crop Profile Picture' }).getByRole('button', { name: 'Apply crop' }).click();
  await farid.getByText('Profile picture updated').waitFor();
  await settings.getByRole('button', { name: 'More' }).click();
  await settings.getByRole('button', { name: 'Link' }).click();
  await settings.getByRole('textbox', { name: 'Label' }).last().fill('Cables');
  await settings.getByRole('textbox', { name: 'Value or URL' }).last().fill('https://cables.example/');
  await settings.getByText('Profile saved').waitFor();

  // The pattern fits both the old and the new name, as the change may not have reached Bob yet.
  // The locator is used again below to check where the focus goes.
  const name = bob
    .getByRole('article')
    .getByRole('button', { name: /^Farid/ })
    .last();
  await name.click();
  await bob.getByRole('button', { name: 'View profile picture' }).click();
  await bob.getByRole('dialog', { name: 'Pictures' }).waitFor();
  await bob.keyboard.press('Escape');
  await hasFocus(name);
  await name.click();
  await bob.getByRole('button', { name: 'View profile', exact: true }).click();
  const seen = profileOf(bob);
  await seen.getByRole('heading', { name: 'Farid of the long cable' }).waitFor();
  await seen.getByRole('link', { name: 'cables.example' }).waitFor();
  const picture = seen.getByRole('button', { name: 'View profile picture' });
  await picture.click();
  const shown = bob.getByRole('dialog', { name: 'Pictures' }).getByRole('img');
  // The crop is square and as large as the shorter side allows, so a picture of 300 by 200 ends up
  // 200 wide.
  await expect.poll(() => shown.evaluate((image: HTMLCanvasElement) => image.width)).toBe(200);
  // Each Escape must close just one layer: first the picture, then the profile. The focus goes
  // back to the button that opened the layer, and it is awaited before the next key press.
  await bob.keyboard.press('Escape');
  await shown.waitFor({ state: 'detached' });
  await hasFocus(picture);
  await bob.keyboard.press('Escape');
  await seen.waitFor({ state: 'detached' });
  await hasFocus(name);
  // This message was there before the renaming, so old messages have to take on the new name as
  // well.
  const message = bob.getByRole('article').filter({ hasText: LAST_WORDS });
  await message.getByRole('button', { name: 'Farid of the long cable' }).waitFor();
});

test('a profile fits on a phone, its actions work, and Back returns to the channel', async () => {
  const page = await arrive('greta', PHONE);
  await openProfile(page, 'Bob Lindqvist');
  const profile = profileOf(page);
  // The difference is the width by which the page could be scrolled sideways. Content 20 pixels
  // too wide would give 20.
  expect(await page.evaluate(() => document.documentElement.scrollWidth - innerWidth)).toBe(0);
  expect(await pageFaults(page)).toEqual([]);
  // Greta follows Bob from the start, so the tap ends that. The next line needs `exact`, since
  // `Follow` is also a part of `Following`.
  await profile.getByRole('button', { name: 'Following' }).tap();
  await profile.getByRole('button', { name: 'Follow', exact: true }).waitFor();
  await profile.getByRole('button', { name: 'More actions' }).tap();
  await page.getByRole('menuitem', { name: 'Moderation' }).tap();
  await page.getByRole('menuitem', { name: 'Block person' }).tap();
  await page.getByText("You won't see this person anymore.").waitFor();
  // The profile has its own step in the history, so Back closes it and leaves the channel open
  // instead of leaving the program.
  await page.goBack();
  await profile.waitFor({ state: 'detached' });
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  // Blocking takes Bob's messages out of the channel. The message box was awaited first, so zero
  // is not just an empty page.
  await expect.poll(() => page.getByRole('article').getByRole('button', { name: 'Bob Lindqvist' }).count()).toBe(0);
  expect(page.url()).toContain(inject('network').mainChannelId);
});

test('a profile link invites visitors to join, and opens the profile for members', async () => {
  const { app } = inject('network');
  const { pubkey } = member('bob');
  // The same address is opened twice in this test: here without an account, which gives an
  // invitation, and below as a member, which gives the profile dialog.
  const visitor = await openPage(PHONE);
  await visitor.goto(`${app}/${pubkey}`);
  await visitor.getByRole('heading', { name: 'Chat with Bob Lindqvist on OSTREL' }).waitFor();
  await visitor.getByRole('button', { name: 'Join' }).waitFor();
  expect(await pageFaults(visitor)).toEqual([]);

  const lin = await arrive('lin');
  await lin.goto(`${app}/${pubkey}`);
  await profileOf(lin).getByRole('heading', { name: 'Bob Lindqvist' }).waitFor();
  expect(await pageFaults(lin)).toEqual([]);
  // The member came by link and had no channel open in this page before the profile, yet closing
  // it has to lead to the chat.
  await profileOf(lin).getByRole('button', { name: 'Close profile' }).click();
  await lin.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
});
