// Mini-apps are untrusted code. One test app works as intended, and another tries everything that the sandbox must
// prevent.
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { type Browser, chromium, type JSHandle, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { WEBXDC_MIME } from '#src/core/media/file-types.ts';
import { CHROMIUM_ARGS, chromiumPath } from '../../chromium.ts';
import { packApp } from '../../network/apps/games.ts';
import { openBrowser } from '../support/open-browser.ts';
import type { openApp } from '../support/app-tools.tsx';
import { startNetworkWithTools } from '../support/network-with-tools.ts';

/**
 * Opens packed test apps in the real page and checks from outside what they achieve. A handle to
 * the opened app passes it the name of an attempt, and the app's updates, read back as payloads,
 * carry the result. A local server records requests that get out of the sandbox, and its list is
 * emptied before each test. Browser, network and server are shared by the tests, so contexts are
 * closed after each one. Further tests cover blocking, focus, huge archives, cookies and stored
 * state.
 */
type App = JSHandle<ReturnType<typeof openApp>>;

let browser: Browser;
let network: Awaited<ReturnType<typeof startNetworkWithTools>>;
/** Requests received by the server that no app may reach. */
let calls: string[] = [];
/**
 * Answers with a header that admits every origin, so an empty list of calls cannot be due to a
 * refused cross-origin answer.
 */
const trap = createServer(({ url = '' }, response) => {
  calls.push(url);
  response.setHeader('Access-Control-Allow-Origin', '*').end();
});
beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is read from the server's address when an
  // attempt is ordered.
  await new Promise<void>((resolve) => trap.listen(0, '127.0.0.1', resolve));
  browser = await openBrowser();
  network = await startNetworkWithTools();
});
afterAll(async () => {
  await browser.close();
  await network.close();
  trap.close();
});
beforeEach(() => {
  calls = [];
});
// An app that never rests would keep a processor busy during all other tests.
afterEach(() => Promise.all(browser.contexts().map((context) => context.close())));

/**
 * Gives the page a browser context of its own, so pages opened in parallel share no storage. Tests
 * use the tools on the global object, hence the wait for them.
 */
async function openPage(): Promise<Page> {
  const page = await browser.newPage();
  await page.goto(network.info.page);
  await page.waitForFunction(() => 'pageTools' in globalThis);
  return page;
}

/**
 * Resolves once the app shows a heading in its frame, so orders sent afterwards meet a running
 * app. Apps that show none need another way to open.
 */
async function start(page: Page, name: 'hostile' | 'list', session = 'one'): Promise<App> {
  const url = network.media.put(await packApp(name), WEBXDC_MIME, 'nobody');
  const app = await page.evaluateHandle(async ([address, id]) => (await pageTools.apps()).openApp(address, id), [
    url,
    session,
  ] as const);
  await page.frameLocator('iframe').getByRole('heading').waitFor();
  return app;
}

/**
 * Returns without waiting for a result, which suits attempts after which the app can no longer
 * answer.
 */
const order = (app: App, attempt: string): Promise<void> => {
  const url = `http://trap.localhost:${(trap.address() as AddressInfo).port}`;
  return app.evaluate((opened, asked) => opened.send(asked), { attempt, trap: url });
};
const payloads = (app: App): Promise<unknown[]> => app.evaluate((opened) => opened.payloads());

/** The result that the app reports for an attempt. */
async function outcome(app: App, attempt: string): Promise<unknown> {
  await order(app, attempt);
  // The app names the attempt in the payload, so earlier results on the same page are not mistaken
  // for this one.
  const own = async () => (await payloads(app)).find((payload) => (payload as { tried?: string }).tried === attempt);
  await expect.poll(own).toBeDefined();
  return ((await own()) as { result?: unknown }).result;
}

test('a mini-app cannot send requests to any server', async () => {
  await Promise.all([
    ...['load', 'send', 'slipOut', 'answerItself'].map(async (attempt) => {
      const page = await openPage();
      const app = await start(page, 'hostile');
      await outcome(app, attempt);
      // The page must not have been led elsewhere, and a second page in the context would be a
      // window opened by the app.
      expect([page.url(), page.context().pages().length]).toEqual([`${network.info.page}/`, 1]);
      await app.evaluate((opened) => opened.close());
      // Waits for anything that the app does on closing.
      await page.waitForTimeout(500);
      await page.close();
    }),
    ...['leave', 'leaveByForm', 'leaveByLink', 'leaveInwards'].map(async (attempt) => {
      // These attempts replace the app's own document, so no result can be awaited. The frame's
      // error URL shows instead that the navigation failed.
      const page = await openPage();
      await order(await start(page, 'hostile'), attempt);
      await expect.poll(() => page.frames()[1]?.url()).toContain('chrome-error:');
      await page.close();
    }),
  ]);
  // Checked after both groups, because they run in parallel and share one list.
  expect(calls).toEqual([]);
});

test('a mini-app cannot read the page, send updates for another app or send too many of them', async () => {
  const page = await openPage();
  // Without a listener, Playwright dismisses dialogs. Accepting them gives the app the answer that
  // helps it most.
  page.on('dialog', (dialog) => void dialog.accept());
  const app = await start(page, 'hostile');
  expect(await outcome(app, 'steal')).toEqual([]);
  expect(await outcome(app, 'tooLong')).toBe('The update is too long to be sent');
  await outcome(app, 'pretend');
  await order(app, 'burst');
  const sent = async () => (await payloads(app)).filter((payload) => typeof payload === 'string');
  // The lower limit proves that the burst got through at first. After another second, fewer than
  // 150 updates may have arrived, so the rate must have dropped by then.
  await expect.poll(async () => (await sent()).length).toBeGreaterThan(99);
  await page.waitForTimeout(1_000);
  expect((await sent()).length).toBeLessThan(150);
  expect(await sent()).not.toContain('from inside');

  await app.evaluate((opened) => opened.close());
  // After closing, the list of payloads must stay as it is, even if the app's code tried to go on
  // sending.
  const last = await payloads(app);
  await new Promise((resolve) => setTimeout(resolve, 2_500));
  expect(await payloads(app)).toEqual(last);
});

/** The longest time for which the page is blocked, within eight seconds. */
const longestPauseMs = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    // A timer ticks about every 20 ms, and a blocked page delays the next tick. Ticks at 0, 20 and
    // 3,020 ms give a longest pause of 3,000 ms. A pause that runs past the end is still counted
    // in full.
    let [longest, last] = [0, performance.now()];
    for (const endMs = last + 8_000; last < endMs;) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  });

test.each(['freeze', 'exhaust', 'flood', 'repeat'])('a mini-app cannot block the page: %s', async (attempt) => {
  const page = await openPage();
  const app = await start(page, 'hostile');
  await app.evaluate((opened) => {
    // Builds up a history of about a million characters, so that the attack meets a session that
    // already holds much data.
    for (let at = 0; at < 1_000; at++) opened.send('x'.repeat(1_000));
  });
  // Other tests keep the machine busy, so the pause without the attack is measured too.
  const idlePauseMs = await longestPauseMs(page);
  await order(app, attempt);
  // With an idle pause of 100 ms, the limit is 4,200 ms.
  expect(await longestPauseMs(page)).toBeLessThan(4_000 + 2 * idlePauseMs);
  if (['flood', 'repeat'].includes(attempt)) await page.getByText('This app was stopped').waitFor();
});

test('a mini-app that sends updates which take long to read is stopped', async () => {
  const page = await openPage();
  await order(await start(page, 'hostile'), 'crowd');
  await page.getByText('This app was stopped').waitFor();
});

test('a mini-app that takes the focus is stopped, and typed text stays in the text box', async () => {
  const page = await openPage();
  const app = await start(page, 'hostile');
  await page.evaluate(() => {
    const field = document.createElement('textarea');
    field.style.cssText = 'position:fixed;z-index:10000;bottom:0';
    document.body.append(field);
    field.focus();
  });
  await order(app, 'listen');
  await page.getByText('This app was stopped').waitFor();
  // Typed keys go to whatever has the focus, so the text arrives in the box only if the focus is
  // back there.
  await page.keyboard.type('my secret');
  expect(await page.locator('textarea').last().inputValue()).toBe('my secret');
});

test('an archive that would fill the memory is not loaded', async () => {
  const page = await openPage();
  // 200 MiB of zeros shrink to a small archive, so the size of the download does not reveal the
  // size of the content.
  const bomb = zipSync({ 'index.html': new Uint8Array(200 * 2 ** 20) }, { level: 1 });
  const url = network.media.put(bomb, WEBXDC_MIME, 'nobody');
  await page.evaluate(async (address) => void (await pageTools.apps()).openApp(address, 'one'), url);
  await page.frameLocator('iframe').getByText('Archive not loaded').waitFor();
});

test('cookies that a mini-app sets for the whole site do not block the page', async () => {
  const page = await openPage();
  expect(await outcome(await start(page, 'hostile'), 'stuff')).toBe(true);
  // The browser sends the cookies along with this request, and a server that finds the headers too
  // large would not answer with 200.
  const answer = await page.goto(`${network.info.page}/robots.txt`);
  expect(answer?.status()).toBe(200);
});

test('if the browser blocks third-party storage, the page explains why no mini-app starts', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'blocking-'));
  await mkdir(join(profile, 'Default'));
  const preferences = { profile: { cookie_controls_mode: 1, block_third_party_cookies: true } };
  // Chromium reads its preferences when it starts, so the file must exist before the launch.
  await writeFile(join(profile, 'Default', 'Preferences'), JSON.stringify(preferences));
  const device = await chromium.launchPersistentContext(profile, {
    executablePath: chromiumPath(),
    args: CHROMIUM_ARGS,
  });
  const page = await device.newPage();
  // Under this host name, the page belongs to another site than its apps.
  await page.goto(network.info.app);
  await page.waitForFunction(() => 'pageTools' in globalThis);
  await page.evaluate(async () => void (await pageTools.apps()).openApp('https://media.example/x.xdc', 'one'));
  await page.getByText('This browser lets no mini-app start here').waitFor();
  await device.close();
  await rm(profile, { recursive: true });
});

test('a mini-app keeps its shared state after a reload, and its storage is separate for each session', async () => {
  const page = await openPage();
  const frame = page.frameLocator('iframe');
  const app = await start(page, 'list');
  await frame.getByLabel('New entry').fill('Bread');
  await page.keyboard.press('Enter');
  await frame.getByRole('checkbox', { name: 'Bread' }).check();
  const all = async () => JSON.stringify(await payloads(app));
  await expect.poll(all).toContain('"isDone":true');
  // Apps request all updates whenever they hear of a new one, and a long game has hundreds.
  await app.evaluate((opened) => {
    for (let at = 0; at < 500; at++) opened.send({ changes: [] });
  });
  // Frame 0 is the page itself and frame 1 the app, whose storage is read from inside.
  const storage = () => page.frames()[1]!.evaluate(() => localStorage.getItem('kept'));
  await page.frames()[1]!.evaluate(() => localStorage.setItem('kept', 'here'));
  // Reloads the frame alone. The page keeps the session, from which the app has to rebuild its
  // list.
  await page.frames()[1]!.evaluate(() => location.reload());
  await frame.getByRole('checkbox', { name: 'Bread', checked: true }).waitFor();
  expect(await storage()).toBe('here');

  await app.evaluate((opened) => opened.close());
  await start(page, 'list', 'another');
  expect(await storage()).toBeNull();
});
