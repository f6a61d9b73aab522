// How soon the conversation appears when a user returns to it.
import { chromium, type Browser, type Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { measurePageScripts } from '../../page-scripts.ts';
import { startOwnRelays } from '../support/own-relays.ts';
import { mainChat, member, signIn } from '../support/steps.ts';

const PROGRAM = /\/assets\/start-.*\.js/;

let browser: Browser;
/** A network of this test's own, because the messages of other tests would affect the measurements. */
let network: Awaited<ReturnType<typeof startOwnRelays>>;
let page: Page;

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  network = await startOwnRelays();
  page = await (await network.openDevice(browser)).newPage();
  await signIn(page, member('farid').nsec);
});
afterAll(async () => {
  await browser.close();
  await network.close();
});
/** Starts each test in the same state, even if the previous one failed halfway. */
beforeEach(async () => {
  await page.unroute(PROGRAM);
  await page.goto(mainChat());
  await conversation().getByText(LAST_WORDS).waitFor();
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  // The program saves the state in which the page is left, and shows it at once on the next visit.
  const lastRow = conversation().locator('article').filter({ hasText: LAST_WORDS });
  await lastRow.locator('.avatar [data-shown]').waitFor();
});

/** Records whether the author of a message already has an avatar when the program first renders the conversation. */
function noteFirstAvatar(text: string): void {
  const watcher = new MutationObserver(() => {
    const rows = document.getElementById('last-screen') ? [] : [...document.querySelectorAll('article')];
    const row = rows.find(({ textContent }) => textContent.includes(text));
    if (!row) return;
    watcher.disconnect();
    Object.assign(globalThis, { hasFace: row.querySelector('.avatar [data-shown]') !== null });
  });
  watcher.observe(document, { childList: true, subtree: true });
}

/** The code that saves the page's last state loads a moment after the first messages. */
function isPictureKept(): boolean {
  dispatchEvent(new Event('pagehide'));
  return localStorage.getItem('ostrel:last-screen') !== null;
}

const conversation = () => page.getByRole('region', { name: 'Messages' });

test('the conversation is readable before the app has loaded, and avatars are there at the first render', async () => {
  let letGo = () => {};
  const held = new Promise<void>((resolve) => (letGo = resolve));
  await page.route(PROGRAM, async (route) => {
    await held;
    await route.continue();
  });
  await page.getByRole('textbox', { name: 'Message #Chat' }).fill('a draft');
  await page.waitForFunction(isPictureKept);
  await page.addInitScript(noteFirstAvatar, LAST_WORDS);
  await page.reload({ waitUntil: 'commit' });
  await page.getByText(LAST_WORDS).waitFor();
  const isAtEnd = await page.getByText(LAST_WORDS).evaluate((line) => line.getBoundingClientRect().top < innerHeight);
  expect(isAtEnd).toBe(true);
  expect(await page.locator('textarea, input').count()).toBe(0);

  letGo();
  await conversation().getByText(LAST_WORDS).waitFor();
  await expect.poll(() => page.getByText(LAST_WORDS).count()).toBe(1);
  expect(await page.evaluate('hasFace')).toBe(true);
});

test('a conversation that was scrolled up is not shown from the saved screen at the next start', async () => {
  await page.waitForFunction(isPictureKept);
  const isKeptAbove = async () => {
    await conversation().evaluate((area) => area.scrollTo(0, 0));
    return page.evaluate(isPictureKept);
  };
  await expect.poll(isKeptAbove).toBe(false);
});

test('the scripts loaded before the user can read and write stay below their size limit', async () => {
  // A busy machine may load later parts before it has rendered the first.
  await expect.poll(() => measurePageScripts(page), { timeout: 60_000 }).toBeLessThan(330);
});

interface TraceEvent {
  readonly name: string;
  readonly args?: { readonly elementCount?: number };
}

/** The largest number of elements whose styles were recalculated at once. */
async function mostStyled(work: () => Promise<void>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  const counts = [0];
  session.on('Tracing.dataCollected', ({ value }) => {
    for (const { args, name } of value as unknown as readonly TraceEvent[]) {
      if (name === 'UpdateLayoutTree') counts.push(args?.elementCount ?? 0);
    }
  });
  const complete = new Promise((resolve) => session.once('Tracing.tracingComplete', resolve));
  await session.send('Tracing.start', { traceConfig: { includedCategories: ['devtools.timeline'] } });
  await work();
  await session.send('Tracing.end');
  await complete;
  await session.detach();
  return Math.max(...counts);
}

test('opening and closing a dialog does not restyle the whole page behind it', async () => {
  const all = await page.locator('#root *').count();
  const dialog = page.getByRole('dialog');
  const open = async () => {
    await page.keyboard.press('Control+k');
    await dialog.waitFor();
  };
  const close = async () => {
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
  };
  await open(); // loads its code
  await close();
  const styled = await mostStyled(async () => {
    await open();
    await close();
  });
  expect(styled).toBeGreaterThan(0);
  expect(styled).toBeLessThan(all / 2);
});

test('a click beside an open menu closes it and triggers nothing else', async () => {
  const address = page.url();
  const link = page.getByRole('link', { name: /antennas/ });
  const { x, y } = (await link.boundingBox())!;
  await conversation().getByText(LAST_WORDS).click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await page.mouse.click(x + 5, y + 5);
  await page.getByRole('menu').waitFor({ state: 'detached' });
  expect(page.url()).toBe(address);
  await link.click({ position: { x: 5, y: 5 } });
  await expect.poll(() => page.url()).not.toBe(address);
});
