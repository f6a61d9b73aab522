// How soon the conversation is there when somebody comes back to it.
import { brotliCompressSync } from 'node:zlib';
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { member, signIn } from './steps.ts';

const LAST_MESSAGE = 'I bring the long cable.';
const PROGRAM = /\/assets\/start-.*\.js/;
const KILOBYTE = 1_000;
const SETTLED_MS = 4_000;

let browser: Browser;
let page: Page;

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  await signIn(page, member('farid').nsec);
  await conversation().getByText(LAST_MESSAGE).waitFor();
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
});
afterAll(() => browser.close());

const conversation = () => page.getByRole('region', { name: 'Messages' });

test('the conversation can be read before the program has loaded, and nothing in it takes the first words', async () => {
  let letGo = () => {};
  const held = new Promise<void>((resolve) => (letGo = resolve));
  await page.route(PROGRAM, async (route) => {
    await held;
    await route.continue();
  });
  await page.getByRole('textbox', { name: 'Message #Chat' }).fill('a draft');
  await page.reload({ waitUntil: 'commit' });
  await page.getByText(LAST_MESSAGE).waitFor();
  const isAtEnd = await page.getByText(LAST_MESSAGE).evaluate((line) => line.getBoundingClientRect().top < innerHeight);
  expect(isAtEnd).toBe(true);
  expect(await page.locator('textarea, input').count()).toBe(0);

  letGo();
  await conversation().getByText(LAST_MESSAGE).waitFor();
  expect(await page.getByText(LAST_MESSAGE).count()).toBe(1);
  await page.unroute(PROGRAM);
});

test('few scripts come before the last messages, and no more than until now in all', async () => {
  const sizes = new Map<string, Promise<number>>();
  page.on('response', (response) => {
    const url = response.url();
    if (!new URL(url).pathname.endsWith('.js') || url.includes('worker')) return;
    sizes.set(
      url,
      response.body().then((body) => brotliCompressSync(body).length / KILOBYTE),
    );
  });
  await page.addInitScript((text) => {
    const watcher = new MutationObserver(() => {
      if (!document.body?.textContent.includes(text)) return;
      performance.mark('messages');
      watcher.disconnect();
    });
    watcher.observe(document, { childList: true, subtree: true });
  }, LAST_MESSAGE);
  await page.reload({ waitUntil: 'commit' });
  await page.waitForRequest(/\/assets\/services-.*\.js/);
  await page.waitForTimeout(SETTLED_MS);

  const first = await page.evaluate(() => {
    const shownMs = performance.getEntriesByName('messages')[0]?.startTime ?? 0;
    return performance.getEntriesByType('resource').flatMap(({ name, startTime }) => (startTime < shownMs ? name : []));
  });
  const total = async (urls: Iterable<string>) =>
    (await Promise.all([...urls].flatMap((url) => sizes.get(url) ?? []))).reduce((sum, size) => sum + size, 0);
  expect(await total(first)).toBeLessThan(160);
  expect(await total(sizes.keys())).toBeLessThan(445);
});
