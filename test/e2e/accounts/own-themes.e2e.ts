// Custom themes and emoji packs: users make them, and others use them.
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { mainChat, pageFaults } from '../support/steps.ts';

/**
 * Makes a theme and an emoji pack in the settings, shares each as a link in the channel, and has
 * another member use it. `drawPicture` supplies the image files and `copyLink` fetches the link
 * right after publishing. `post` then leaves the settings to send it, which loads the page anew
 * and so also tests what was kept. `themeOf` reads the result from the root element, which lets
 * pages of different members be compared with one expected value.
 */
const { arrive } = openMemberPages({ inOwnCommunity: true });

const composer = (page: Page) => page.getByRole('textbox', { name: 'Message #Chat' });
const openSettings = (page: Page, target: string) => page.goto(`${inject('network').app}/settings#${target}`);

/**
 * Needs some open page, since the browser does the drawing. The square of 48 pixels starts at 8,
 * which leaves a clear border of 8 on each side of the 64. A data URL has its base64 part after
 * the comma, and the returned object has the form that `setInputFiles` takes.
 */
async function drawPicture(page: Page, name: string, color: string) {
  const base64 = await page.evaluate((fill) => {
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = 64;
    const context = canvas.getContext('2d');
    if (context) context.fillStyle = fill;
    context?.fillRect(8, 8, 48, 48);
    return canvas.toDataURL().split(',')[1] ?? '';
  }, color);
  return { name, mimeType: 'image/png', buffer: Buffer.from(base64, 'base64') };
}

/** The theme that the whole program shows. */
const themeOf = (page: Page) =>
  page.evaluate(() => {
    const style = getComputedStyle(document.documentElement);
    const [primary, font, picture] = ['--primary', '--theme-font', '--theme-bg-image'].map((name) =>
      style.getPropertyValue(name).trim(),
    );
    // Both conditions count: the class that turns the background on and a value for the picture.
    // Either alone would not show one.
    return { primary, font, hasPicture: document.documentElement.classList.contains('theme-bg') && picture !== '' };
  });

/** The notice with the button disappears after a few seconds. */
async function copyLink(page: Page): Promise<string> {
  // Call it directly after publishing, while the button is there. The text is awaited so that the
  // clipboard holds the new link when it is read.
  await page.getByRole('button', { name: 'Copy link' }).click();
  await page.getByText('Link copied').waitFor();
  return page.evaluate(() => navigator.clipboard.readText());
}

async function post(page: Page, link: string): Promise<void> {
  await page.goto(mainChat());
  await composer(page).fill(link);
  await composer(page).press('Enter');
}

test('a published theme survives a reload, reaches a second device, and can be used by other members', async () => {
  const page = await arrive('farid');
  // The second device is signed in before the theme exists, so it has to receive it while running
  // and not at startup.
  const other = await arrive('farid', PHONE);
  await openSettings(page, 'appearance');
  await page.getByRole('button', { name: 'New theme' }).click();
  const dialog = page.getByRole('dialog', { name: 'Create theme' });
  await dialog.getByRole('button', { name: 'Primary' }).click();
  await page.getByRole('textbox', { name: 'Hex color' }).fill('ff8800');
  // Closes the color picker only; the dialog behind it stays open for the next steps.
  await page.keyboard.press('Escape');
  await dialog.getByRole('textbox', { name: 'Name' }).fill('Harbour');
  await dialog.getByRole('combobox', { name: 'Font', exact: true }).click();
  await page.getByRole('option', { name: 'Lora' }).click();
  await dialog.locator('input[accept="image/*"]').setInputFiles(await drawPicture(page, 'sea.png', '#0af'));
  await page.getByRole('button', { name: 'Apply crop' }).click();
  await dialog.getByRole('combobox', { name: 'Background fit' }).click();
  await page.getByRole('option', { name: 'Tile' }).click();
  expect(await pageFaults(page)).toEqual([]);
  await dialog.getByRole('button', { name: 'Publish theme' }).click();
  await dialog.waitFor({ state: 'detached' });
  const link = await copyLink(page);

  // The color typed above as ff8800 is 255, 136, 0. Its hue is 60 × 136 / 255 = 32, its saturation
  // 100% and its lightness 255 / 2 / 255 = 50%.
  const harbour = { primary: '32 100% 50%', font: '"Lora"', hasPicture: true };
  expect(await themeOf(page)).toEqual(harbour);
  // Polled, unlike the line above: the author's page shows the theme already, while the other
  // device gets it over the network.
  await expect.poll(() => themeOf(other)).toEqual(harbour);
  await post(page, link);
  // `post` has navigated to the channel, so the page was loaded again and this theme comes from
  // what was kept.
  expect(await themeOf(page)).toEqual(harbour);
  await openSettings(page, 'appearance');
  const tile = page.getByRole('button', { name: 'Harbour', exact: true });
  await expect.poll(() => tile.getAttribute('aria-pressed')).toBe('true');

  const guest = await arrive('greta');
  const card = guest.getByRole('article', { name: 'Harbour' });
  await card.getByRole('button', { name: 'Save to my themes' }).click();
  await card.getByRole('button', { name: 'In your themes' }).waitFor();
  // Saving a theme and wearing it are separate steps. The guest tries it first and it becomes
  // their own choice with the next button.
  await card.getByRole('button', { name: 'Try this theme' }).click();
  await guest.getByRole('button', { name: 'Use this theme' }).click();
  await expect.poll(() => themeOf(guest)).toEqual(harbour);
  await openSettings(guest, 'appearance');
  await guest.getByText('by Farid').first().waitFor();
});

test('an emoji pack can be created, shared, added and used', async () => {
  const page = await arrive('ines');
  await openSettings(page, 'emojis');
  await page.getByRole('button', { name: 'Create emoji pack' }).click();
  const dialog = page.getByRole('dialog', { name: 'Create emoji pack' });
  // The names of the files become the names of the emojis: `Old Buoy.png` turns into `old_buoy`,
  // with small letters and an underscore.
  const pictures = [await drawPicture(page, 'Tin Gull.png', '#f0a'), await drawPicture(page, 'Old Buoy.png', '#fb0')];
  await dialog.locator('input[multiple]').setInputFiles(pictures);
  await dialog.getByRole('textbox', { name: 'Pack name' }).fill('Harbour folk');
  // The buoy was chosen second, and one press moves it to the front. The check of the row's first
  // picture below relies on this order.
  await dialog.getByRole('button', { name: /^Move old_buoy/ }).press('ArrowUp');
  await dialog.getByText('Anyone will be able to find and add this pack.').waitFor();
  expect(await pageFaults(page)).toEqual([]);
  await dialog.getByRole('button', { name: 'Publish pack' }).click();
  await dialog.waitFor({ state: 'detached' });
  const link = await copyLink(page);
  const row = page.getByRole('main').locator('.settings-row', { hasText: 'Harbour folk' }).last();
  await row.getByRole('img', { name: ':old_buoy:' }).waitFor();
  expect(await row.getByRole('img').first().ariaSnapshot()).toContain('old_buoy');
  await post(page, link);

  const guest = await arrive('sven');
  const card = guest.getByRole('article', { name: 'Harbour folk' }).last();
  await card.getByRole('button', { name: 'Add 2 emojis' }).click();
  await card.getByRole('button', { name: 'Remove' }).waitFor();
  // The message box learns of the pack a moment later.
  await composer(guest).pressSequentially('Look, a :tin_g');
  await guest.getByRole('option', { name: 'tin_gull' }).waitFor();
  await composer(guest).fill('Look, a :tin_gull:');
  await composer(guest).press('Enter');
  // Looked up on the page of the pack's author, so the emoji is seen by somebody other than the
  // sender. The filter stops before the emoji, which is a picture there and not text.
  const message = page.getByRole('article').filter({ hasText: 'Look, a' });
  await message.getByRole('img', { name: ':tin_gull:' }).waitFor();

  await card.getByRole('link', { name: 'Harbour folk' }).click();
  await guest.getByRole('heading', { name: 'Harbour folk' }).waitFor();
  await card.getByRole('button', { name: 'Inês Duarte' }).click();
  await guest.getByRole('dialog', { name: 'Profile' }).waitFor();
});
