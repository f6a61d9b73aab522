// Downloads of the program's own releases, checked against the hashes that its developers published.
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { Download, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { version } from '../../../package.json' with { type: 'json' };
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { pageFaults } from '../support/steps.ts';

const pages = openMemberPages();

/**
 * Playwright's path() waits until the download is complete, so the whole file is hashed. The
 * result is lower-case hex, which can be compared with the text on the page.
 */
const hashOf = async (download: Download): Promise<string> =>
  createHash('sha256')
    .update(await readFile(await download.path()))
    .digest('hex');

/**
 * The wait for the download starts before the click. The other way round, a fast download could
 * begin unnoticed and the wait would run out.
 */
async function download(page: Page, link: string): Promise<Download> {
  const [file] = await Promise.all([page.waitForEvent('download'), page.getByRole('link', { name: link }).click()]);
  return file;
}

test('a release file is saved if its hash matches, or with consent if it has no announced hash', async () => {
  const page = await pages.openPage();
  await page.goto(`${inject('network').app}/downloads`);
  const good = await download(page, 'Download for Linux');
  expect(good.suggestedFilename()).toBe('OSTREL.AppImage');

  const downloads: Download[] = [];
  // The listener is added after the good download, so the list holds only what is saved from here
  // on.
  page.on('download', (file) => downloads.push(file));
  await page.getByText('earlier releases').click();
  await page.getByText('v0.1.4').click();
  await page.getByRole('link', { name: /^Linux AppImage/ }).click();
  await page.getByText("The file didn't match the hash its release names, so it wasn't saved.").waitFor();
  // The message above appears once the check has ended, so an empty list now means that the file
  // was refused and isn't merely late.
  expect(downloads).toEqual([]);

  await page.getByRole('radio', { name: 'Windows' }).check();
  await page.getByRole('link', { name: 'Portable' }).click();
  const dialog = page.getByRole('dialog', { name: "This file can't be checked" });
  // The dialog names the hash before anything is saved. After consent, the saved file must have
  // that same hash.
  const hash = await dialog.locator('code').innerText();
  expect(downloads).toEqual([]);
  expect(await hashOf(await download(page, 'Download unchecked'))).toBe(hash);
  expect(await dialog.isVisible()).toBe(true);
});

test.each([
  ['/downloads', 'Download for Android'],
  ['/changelog', `v${version}`],
])('%s has no accessibility faults on a phone', async (path, link) => {
  const userAgent = 'Mozilla/5.0 (Linux; Android 16; Pixel 9) Chrome/150';
  // The user agent comes after the settings of PHONE, so it wins over one that they may contain.
  const page = await pages.openPage({ ...PHONE, userAgent });
  await page.goto(inject('network').app + path);
  await page.getByRole('link', { name: link }).waitFor();
  expect(await pageFaults(page)).toEqual([]);
});

test('the downloads page shows if there are no releases, and still offers the web app on iPhones', async () => {
  const userAgent = 'Mozilla/5.0 (iPhone; CPU iPhone OS 19_0 like Mac OS X)';
  const page = await pages.openPage({ ...PHONE, userAgent });
  // The route must be in place before the page loads. The real script is fetched and one
  // assignment is added at its end, so it overrides the earlier value while the other settings
  // stay. With "nobody" as the author, no release can be found.
  await page.route('**/env.js', async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: `${await response.text()}ENV.RELEASE_AUTHORS = 'nobody';` });
  });
  await page.goto(`${inject('network').app}/downloads`);
  await page.getByText('no releases found').waitFor();
  await page.getByRole('link', { name: 'Open OSTREL in your browser' }).waitFor();
});
