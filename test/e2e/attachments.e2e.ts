// Files on their way from one member to another, past media servers that may not know them.
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, inject, test } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { startOwnRelays } from './own-relays.ts';
import { member, signIn } from './steps.ts';

/**
 * Sends photos between members and checks both ends: what the receiver sees and what the media
 * server holds. The photos are drawn in the page and given a readable note of a place, which must
 * not turn up in the stored files. The first test uses the common network. The second starts its
 * own, because it makes the media server refuse uploads for a while.
 */
let browser: Browser;
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
});
afterAll(() => browser.close());

async function arrive(name: string): Promise<Page> {
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  await signIn(page, member(name).nsec);
  return page;
}

const composerOf = (page: Page) => page.getByRole('textbox', { name: 'Message #Chat' });

const PLACE = '52.5200N 13.4050E';

/** A photo as a camera writes it: with a note of where it was taken. */
async function takePhoto(page: Page, color: string): Promise<Buffer> {
  const url = await page.evaluate((fill) => {
    const canvas = document.createElement('canvas');
    [canvas.width, canvas.height] = [640, 480];
    const context = canvas.getContext('2d')!;
    context.fillStyle = fill;
    context.fillRect(0, 0, 640, 480);
    return canvas.toDataURL('image/jpeg');
  }, color);
  const bytes = Buffer.from(url.slice(url.indexOf(',') + 1), 'base64');
  const note = Buffer.from(`Exif\0\0${PLACE}`);
  // Marks the note as an Exif segment. Its length counts the two length bytes too: 23 bytes of
  // note give 25. The high byte is fixed at 0, so the sum must stay below 256.
  const segment = Buffer.concat([Buffer.from([0xff, 0xe1, 0, note.length + 2]), note]);
  // The segment goes right behind the two bytes that open a JPEG file, where readers expect it.
  return Buffer.concat([bytes.subarray(0, 2), segment, bytes.subarray(2)]);
}

async function attach(page: Page, photos: readonly Buffer[]): Promise<void> {
  // Starts waiting before the click, since the event could otherwise pass unnoticed.
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('button', { name: 'Attach', exact: true }).click(),
  ]);
  await chooser.setFiles(photos.map((buffer, at) => ({ name: `roof-${at}.jpg`, mimeType: 'image/jpeg', buffer })));
}

/** All that an account has at the media server. */
async function storedFiles(pubkey: string): Promise<Buffer[]> {
  const [server = ''] = inject('network').media;
  const list = (await (await fetch(`${server}/list/${pubkey}`)).json()) as { url: string }[];
  return Promise.all(list.map(async ({ url }) => Buffer.from(await (await fetch(url)).arrayBuffer())));
}

test('pictures reach another member with their text, and the media server sees none of it', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  const photos = [await takePhoto(alice, 'teal'), await takePhoto(alice, 'maroon')];
  // Other tests may have stored files for this account, so the earlier ones are counted first.
  const before = await storedFiles(member('alice').pubkey);
  await attach(alice, photos);
  await alice.getByRole('button', { name: 'Edit roof-1.jpg' }).click();
  await alice.getByLabel('Description (alt text)').fill('The second half of the roof');
  await alice.getByRole('button', { name: 'Save' }).click();
  await composerOf(alice).fill('The roof is tight again.');
  await alice.getByRole('button', { name: 'Send message' }).click();

  const received = bob.getByRole('article').filter({ hasText: 'The roof is tight again.' });
  await received.getByRole('img', { name: 'The second half of the roof' }).waitFor();
  // Counts pictures that have really loaded: a broken one has a width of 0, while the photos are
  // 640 pixels wide.
  const isShown = () =>
    received
      .locator('img')
      .evaluateAll((pictures) => pictures.filter((picture) => (picture as HTMLImageElement).naturalWidth > 300).length);
  await expect.poll(isShown).toBe(2);
  expect(await received.textContent()).not.toContain('http');

  // Drops the earlier files from the end of the list, which relies on new ones coming first. With
  // none before, the end would be -0 and the slice empty, so `undefined` keeps the whole list.
  const files = (await storedFiles(member('alice').pubkey)).slice(0, -before.length || undefined);
  expect(files.length).toBe(2);
  for (const file of files) {
    expect(file.includes(PLACE)).toBe(false);
    // A JPEG file starts with these two bytes, so finding them would mean that the picture was
    // stored unencrypted.
    expect(file.subarray(0, 2).equals(Buffer.from([0xff, 0xd8]))).toBe(false);
  }
});

test('a picture that no media server takes costs neither the text nor the next try', async () => {
  const network = await startOwnRelays();
  const device = await network.openDevice(browser);
  try {
    const alice = await device.newPage();
    await signIn(alice, member('alice').nsec);
    const photo = await takePhoto(alice, 'olive');
    // Typed before the refusal and never again, so the message sent at the end shows that the text
    // survived.
    await composerOf(alice).fill('Look at this');
    network.media.refuseUploads({ status: 413, reason: 'Only stamps fit in here' });
    await attach(alice, [photo]);
    await alice.getByText('Only stamps fit in here').waitFor();
    // The refused picture must leave nothing behind in the composer, or it would stand beside the
    // second try.
    expect(await alice.getByRole('button', { name: /roof-0/ }).count()).toBe(0);
    network.media.refuseUploads();
    await attach(alice, [photo]);
    await alice.getByRole('button', { name: 'Edit roof-0.jpg' }).waitFor();
    await alice.getByRole('button', { name: 'Send message' }).click();
    await alice
      .getByRole('article')
      .filter({ hasText: 'Look at this' })
      .getByRole('button', { name: /image/i })
      .waitFor();
  } finally {
    await device.close();
    await network.close();
  }
});
