// A member exports a community's history to a single file, which opens without a network and without the program.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openMemberPages } from '../support/member-pages.ts';
import { mainChat, pageFaults, pickFiles } from '../support/steps.ts';

const { arrive, openPage } = openMemberPages({ inOwnCommunity: true });

/**
 * Holds the exported file outside the browser, since Playwright deletes downloads when their
 * context closes.
 */
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'history-'));
});
afterAll(() => rm(folder, { recursive: true }));

/**
 * If this were ever inserted as markup, the broken image would run its handler and set the page
 * title to 1. Displayed correctly, it is found as plain text, and the title stays as it was.
 */
const ATTACK = '<img src=x onerror="document.title=1"> is what I wrote';
const NOTES = 'Ropes, lamps, two litres of tea';

async function write(page: Page): Promise<void> {
  const composer = page.getByRole('textbox', { name: 'Message #Chat' });
  // A screenshot serves as a real PNG, so no image file has to be kept for the test.
  const picture = await page.screenshot({ clip: { x: 0, y: 0, width: 320, height: 200 } });
  await pickFiles(page, [
    { name: 'boat.png', mimeType: 'image/png', buffer: picture },
    { name: 'packing.txt', mimeType: 'text/plain', buffer: Buffer.from(NOTES) },
  ]);
  const tray = page.getByRole('list', { name: 'Attachments' }).getByRole('listitem');
  // An attachment is marked as busy until it is ready. Sending has to wait until both are done.
  await expect.poll(() => tray.and(page.locator(':not([aria-busy])')).count()).toBe(2);
  await composer.fill(ATTACK);
  await page.getByRole('button', { name: 'Send message' }).click();
  await page.getByRole('article').getByText(ATTACK).waitFor();
}

async function exportHistory(page: Page): Promise<string> {
  // Replaces the last part of the main chat's path, the channel, with 'history', which gives the
  // history page of the same community.
  await page.goto(mainChat().replace(/[^/]+$/, 'history'));
  await page.getByRole('button', { name: 'Run audit' }).click();
  const button = page.getByRole('button', { name: 'Download HTML' });
  await button.waitFor();
  expect(await pageFaults(page)).toEqual([]);
  // The wait for the download starts before the click, so that a quick download isn't missed.
  const [download] = await Promise.all([page.waitForEvent('download'), button.click()]);
  // The name ends with eight hex digits in brackets and the date, for example ' [0a1b2c3d]
  // 2030-01-31.html'.
  expect(download.suggestedFilename()).toMatch(/ \[[0-9a-f]{8}\] \d{4}-\d\d-\d\d\.html$/);
  const path = join(folder, 'history.html');
  await download.saveAs(path);
  return path;
}

test('an exported community history opens offline from one file, with its images and attachments', async () => {
  const owner = await arrive('owner');
  await write(owner);
  const path = await exportHistory(owner);

  // A second device without a network: whatever it shows must come out of the file itself.
  const reader = await openPage({ offline: true });
  const asked: string[] = [];
  reader.on('request', (request) => asked.push(request.url()));
  await reader.goto(`file://${path}`);
  await reader.getByRole('button', { name: /^#\s*Chat/ }).click();
  const message = reader.locator('.msg', { hasText: ATTACK });
  await message.scrollIntoViewIfNeeded();
  const picture = message.locator('img');
  // The natural width is 0 until an image has been decoded, and stays 0 if it is broken. The
  // element alone would prove nothing.
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  const [notes] = await Promise.all([
    reader.waitForEvent('download'),
    message.getByRole('link', { name: 'packing.txt' }).click(),
  ]);
  // Compares the bytes of the attachment with what was uploaded, not just its name.
  const saved = await notes.createReadStream();
  expect(Buffer.concat(await saved.toArray()).toString()).toBe(NOTES);
  await reader.getByRole('button', { name: 'Text', exact: true }).click();
  await reader.locator('pre:visible', { hasText: ATTACK }).waitFor();
  expect(await reader.title()).toContain('export');
  // Attempts are recorded even if they fail, so being offline doesn't hide a reference to
  // something outside the file.
  expect(asked.filter((url) => !/^(?:file|data):/.test(url))).toEqual([]);
});
