// How soon the conversation is there when somebody comes back to it.
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { LAST_WORDS } from '../network/seed-conversation.ts';
import { measurePageScripts } from '../page-scripts.ts';
import { startOwnRelays } from './own-relays.ts';
import { member, signIn } from './steps.ts';

/**
 * Measures what a returning user gets before and while the program loads. Signing in and leaving a
 * fully drawn page is the preparation, done once, and both tests then use that same page in turn.
 * The first holds back the program's script to look at the saved screen alone, and then releases
 * it to see the program take over.
 */
const PROGRAM = /\/assets\/start-.*\.js/;

let browser: Browser;
/** What other tests write meanwhile would count here. */
let network: Awaited<ReturnType<typeof startOwnRelays>>;
let page: Page;

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  network = await startOwnRelays();
  page = await (await network.openDevice(browser)).newPage();
  await signIn(page, member('farid').nsec);
  await conversation().getByText(LAST_WORDS).waitFor();
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  // What the page is left with is what shows at once when somebody comes back.
  const lastRow = conversation().locator('article').filter({ hasText: LAST_WORDS });
  // The avatar must be visible before the page is left, since the first test expects it at the
  // next first rendering.
  await lastRow.locator('.avatar [data-shown]').waitFor();
});
afterAll(async () => {
  await browser.close();
  await network.close();
});

/** Notes whether somebody who was on the screen has a face at the moment when the program draws the conversation. */
function noteFirstFace(text: string): void {
  const watcher = new MutationObserver(() => {
    // While the saved screen is present its rows don't count, because the question is what the
    // program itself draws.
    const rows = document.getElementById('last-screen') ? [] : [...document.querySelectorAll('article')];
    const row = rows.find(({ textContent }) => textContent.includes(text));
    if (!row) return;
    // Stops at the first match, so a face that appears later can't change the result.
    watcher.disconnect();
    Object.assign(globalThis, { hasFace: row.querySelector('.avatar [data-shown]') !== null });
  });
  watcher.observe(document, { childList: true, subtree: true });
}

const conversation = () => page.getByRole('region', { name: 'Messages' });

test('the conversation can be read before the program has loaded, and nothing in it takes the first words', async () => {
  // The promise runs its callback at once, so letGo is already the real resolver when the route is
  // installed.
  let letGo = () => {};
  const held = new Promise<void>((resolve) => (letGo = resolve));
  await page.route(PROGRAM, async (route) => {
    await held;
    await route.continue();
  });
  await page.getByRole('textbox', { name: 'Message #Chat' }).fill('a draft');
  await page.addInitScript(noteFirstFace, LAST_WORDS);
  // Doesn't wait for the load event, which the held script may delay.
  await page.reload({ waitUntil: 'commit' });
  await page.getByText(LAST_WORDS).waitFor();
  // In a window 720 pixels high, a line that starts at 700 passes and one at 900 fails.
  const isAtEnd = await page.getByText(LAST_WORDS).evaluate((line) => line.getBoundingClientRect().top < innerHeight);
  expect(isAtEnd).toBe(true);
  // The saved screen must offer no field, not even the one with the draft, as no program is there
  // yet to handle typing.
  expect(await page.locator('textarea, input').count()).toBe(0);

  letGo();
  await conversation().getByText(LAST_WORDS).waitFor();
  // A count of 2 would mean that the saved screen remained beside the real conversation.
  expect(await page.getByText(LAST_WORDS).count()).toBe(1);
  expect(await page.evaluate('hasFace')).toBe(true);
  // The page is shared, so the route would otherwise stay in force for the next test.
  await page.unroute(PROGRAM);
});

test('no more script than promised comes before one can read and write', async () => {
  // The limit is exclusive, so exactly 315 fails.
  expect(await measurePageScripts(page)).toBeLessThan(315);
});
