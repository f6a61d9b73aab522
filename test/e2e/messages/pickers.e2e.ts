// Editing a photo before it is sent, and finding a GIF again on another device.
import { createRequire } from 'node:module';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { openOwnRelays } from '../support/own-relays.ts';
import { publishSettings } from '../support/published-settings.ts';
import { pickFiles, member, signIn } from '../support/steps.ts';

// In Node, importing this package as an ES module gives no named exports.
const { GIFEncoder } = createRequire(import.meta.url)('gifenc') as typeof import('gifenc');

const { browser, network } = await openOwnRelays();
// Closing the contexts before the reset ends the pages' connections first, and the next test
// starts with fresh devices.
afterEach(async () => {
  await Promise.all(browser.contexts().map((context) => context.close()));
  network.reset();
});

/**
 * Playwright's `tap` throws in a context without `hasTouch`, so pages that are tapped need these
 * options.
 */
const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };

async function arrive(name: string, options?: BrowserContextOptions): Promise<Page> {
  const page = await (await network.openDevice(browser, options)).newPage();
  await signIn(page, member(name).nsec);
  return page;
}

/**
 * Exact names matter, because otherwise "Attach" would also match "Edit attachment".
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const article = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });
async function send(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Message #Chat' }).fill(text);
  await button(page, 'Send message').click();
}

/**
 * Draws in the page, since Node has no canvas. The picture comes back as a data URL, and what
 * follows its first comma is the Base64 text of the JPEG.
 */
const drawPhoto = async (page: Page): Promise<Buffer> => {
  const url = await page.evaluate(() => {
    const canvas = document.createElement('canvas');
    // Deliberately not square: only then does a quarter turn change the proportions.
    [canvas.width, canvas.height] = [640, 400];
    canvas.getContext('2d')!.fillRect(0, 0, 640, 400);
    return canvas.toDataURL('image/jpeg');
  });
  return Buffer.from(url.slice(url.indexOf(',') + 1), 'base64');
};

test('a photo picked on a phone can be rotated before it is sent', async () => {
  const [alice, bob] = await Promise.all([arrive('alice', PHONE), arrive('bob')]);
  await button(alice, 'Attach').tap();
  // The wait has to start before the tap, or the event could pass unnoticed.
  const [chooser] = await Promise.all([alice.waitForEvent('filechooser'), button(alice, 'Photos').tap()]);
  const photo = { mimeType: 'image/jpeg', buffer: await drawPhoto(alice) };
  // Both files have the same bytes. Their names alone tell the buttons "Remove two.jpg" and "Edit
  // one.jpg" apart.
  await chooser.setFiles(['one.jpg', 'two.jpg'].map((name) => ({ ...photo, name })));
  // Removes the second photo again.
  await button(alice, 'Remove two.jpg').tap();
  await button(alice, 'Edit one.jpg').tap();
  await button(alice, 'Edit photo').tap();
  await button(alice, 'Rotate').tap();
  await button(alice, 'Apply crop').tap();
  // An attachment is marked busy while it is being processed. Sending waits until none is.
  await expect.poll(() => alice.getByRole('list', { name: 'Attachments' }).locator('[aria-busy]').count()).toBe(0);
  await send(alice, 'The mast from below');

  // The last image of the article, as others, such as the author's picture, can come before it.
  const picture = article(bob, 'The mast from below').locator('img').last();
  // A ratio stays the same if the photo is scaled on its way. 640 × 400 gives 400 / 640 = 0.625,
  // and after a quarter turn 640 / 400 = 1.6. Until the image has loaded, 0 / 0 gives NaN, which
  // fails the comparison and is polled again.
  const shape = () =>
    picture.evaluate((element) => {
      const { naturalHeight, naturalWidth } = element as HTMLImageElement;
      return naturalHeight / naturalWidth;
    });
  await expect.poll(shape).toBeCloseTo(1.6);
});

test('an attached GIF can be rotated and stays animated', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  const encoder = GIFEncoder();
  const palette = [
    [200, 40, 40],
    [40, 40, 200],
  ];
  // Each pixel is an index into the palette, so the first frame is entirely red and the second
  // entirely blue.
  for (const color of [0, 1]) encoder.writeFrame(new Uint8Array(320 * 200).fill(color), 320, 200, { palette });
  // Writes the end of the file, so it has to come before `bytes()`.
  encoder.finish();
  await pickFiles(alice, { name: 'wave.gif', mimeType: 'image/gif', buffer: Buffer.from(encoder.bytes()) });
  // The button for editing is used only after the pointer is over the preview.
  await button(alice, 'Preview wave.gif').hover();
  await button(alice, 'Edit attachment').click();
  // This text becomes the image's accessible name, by which Bob's page finds it below.
  await alice.getByLabel('Description (alt text)').fill('Red, then blue');
  await button(alice, 'Edit photo').click();
  await button(alice, 'Rotate').click();
  await button(alice, 'Apply crop').click();
  await expect.poll(() => alice.getByRole('list', { name: 'Attachments' }).locator('[aria-busy]').count()).toBe(0);
  await send(alice, 'Up and down');

  const picture = article(bob, 'Up and down').getByRole('img', { name: 'Red, then blue' });
  await picture.waitFor();
  // An `img` element doesn't tell how many frames it has, so the file is fetched again and
  // decoded. The count is final only once the data is complete and the tracks are ready.
  const frames = () =>
    picture.evaluate(async (element) => {
      const { naturalHeight, naturalWidth, src } = element as HTMLImageElement;
      const decoder = new ImageDecoder({ data: await (await fetch(src)).arrayBuffer(), type: 'image/gif' });
      await Promise.all([decoder.completed, decoder.tracks.ready]);
      return [naturalWidth, naturalHeight, decoder.tracks.selectedTrack?.frameCount];
    });
  // 320 × 200 turned by a quarter is 200 × 320. The 2 proves that both frames survived the
  // rotation, where a still picture would give 1.
  await expect.poll(frames).toEqual([200, 320, 2]);
});

test('GIFs are loaded only once the picker opens, and favourites are synced to another device', async () => {
  // Published before the phone signs in, so that the account already has synced settings by then.
  await publishSettings(network.relays, 'ines', { theme: 'light' });
  const phone = await arrive('ines', PHONE);
  const asked: string[] = [];
  phone.on('request', (request) => asked.push(request.url()));
  // The visible button shows that the page is ready, while the picker is still closed. So no
  // request for trending GIFs may have been made yet.
  await button(phone, 'GIFs').waitFor();
  expect(asked.filter((url) => url.includes('/trending'))).toEqual([]);
  await button(phone, 'GIFs').tap();
  await phone.getByRole('searchbox', { name: 'Search GIFverse' }).fill('nap');
  await phone.getByText('Results').waitFor();
  await button(phone, 'Add to favorites').tap();
  // The button changes its name once the GIF is a favourite. Only then is the second device
  // opened.
  await button(phone, 'Remove from favorites').waitFor();

  const desk = await arrive('ines');
  await button(desk, 'GIFs').click();
  await button(desk, 'Favorites').click();
  // Chosen with focus and Enter, so this also covers picking a GIF by keyboard.
  await button(desk, 'Cat nap').focus();
  await desk.keyboard.press('Enter');
  await send(desk, 'Me, at noon');
  const bob = await arrive('bob');
  const picture = article(bob, 'Me, at noon').locator('img').last();
  // The natural width is 0 until the image has loaded, so this also proves that Bob receives a
  // picture that works.
  await expect.poll(() => picture.evaluate((element) => (element as HTMLImageElement).naturalWidth)).toBe(220);
});
