// The built program from its first frame to its first screen, including failures of the browser or the server.
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { openBrowser } from '../support/open-browser.ts';
import { pageFaults } from '../support/steps.ts';

/**
 * Drives the app in a real browser and checks what appears while it starts, normally and with
 * scripts, storage or locks taken away. One browser serves the whole file, while every test gets a
 * new context and page, so routes, init scripts and stored data don't carry over. Routes and init
 * scripts have to be installed before the navigation they should affect. Errors of the page are
 * gathered in a shared list that is replaced before every test.
 */
const MAIN_SCRIPT = /\/assets\/index-.*\.js/;

let browser: Browser;
let context: BrowserContext;
let page: Page;
let complaints: string[];

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  // A service worker would answer requests before the test can intercept them.
  context = await browser.newContext({ reducedMotion: 'reduce', serviceWorkers: 'block' });
  page = await context.newPage();
  complaints = [];
  // Chromium reports violations of the content security policy as console errors, so they end up
  // in this list too. Both listeners are attached before the first navigation, otherwise early
  // errors would be lost.
  page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()));
  page.on('pageerror', (error) => complaints.push(String(error)));
});
afterEach(() => context.close());

const landing = () => page.getByRole('button', { name: 'Enter OSTREL' }).waitFor();

test('the splash screen is shown without the main script', async () => {
  await page.route(MAIN_SCRIPT, (route) => route.abort());
  // Runs before the page's own scripts, so the stored theme and login exist when the first frame
  // is drawn.
  await page.addInitScript(() => {
    localStorage.setItem('ostrel:app-config', '{"theme":"light"}');
    localStorage.setItem('ostrel:login', '[{}]');
  });
  await page.goto(inject('network').app);
  await page.getByText('OSTREL', { exact: true }).waitFor();
  expect(await page.locator('#boot-mark svg').isVisible()).toBe(true);
  expect(await page.evaluate(() => getComputedStyle(document.documentElement).backgroundColor)).toBe(
    'rgb(250, 250, 250)',
  );
});

test('the landing page has no accessibility faults and no security policy violations', async () => {
  await page.goto(inject('network').app);
  await landing();
  expect(await pageFaults(page)).toEqual([]);
  expect(complaints).toEqual([]);
});

test('other sites can’t embed the app, and forms can’t be submitted to them', async () => {
  const { app } = inject('network');
  const elsewhere = 'http://elsewhere.example/';
  const frame = { contentType: 'text/html', body: `<iframe src="${app}"></iframe>` };
  await page.route(`${elsewhere}**`, (route) => route.fulfill(frame));
  await page.goto(elsewhere);
  // Frame 0 is the page itself and frame 1 the iframe, which may not exist at the first poll.
  // Chromium replaces a refused frame by an error page of its own.
  await expect.poll(() => page.frames()[1]?.url()).toMatch(/^chrome-error:/);

  await page.goto(app);
  await landing();
  await page.evaluate((url) => {
    document.body.insertAdjacentHTML('beforeend', `<form action="${url}"><input name="key" value="secret"></form>`);
    document.querySelector<HTMLFormElement>(`form[action="${url}"]`)?.submit();
  }, elsewhere);
  await expect.poll(() => complaints.join()).toContain('form-action');
  expect(page.url()).toContain(app);
});

// Each function is serialized and run inside the page, so it can't use names from this file.
test.each<[string, () => void]>([
  [
    'without any storage',
    () => {
      for (const name of ['localStorage', 'sessionStorage', 'indexedDB', 'caches']) {
        Object.defineProperty(window, name, {
          get: () => {
            throw new DOMException('blocked', 'SecurityError');
          },
        });
      }
    },
  ],
  [
    'without locks and with a database that never opens',
    () => {
      Object.defineProperty(navigator, 'locks', { value: undefined });
      // This request never fires an event, neither success nor error, so code that waits for it
      // gets no answer at all.
      IDBFactory.prototype.open = () => new EventTarget() as IDBOpenDBRequest;
    },
  ],
])('the app starts %s', async (_, breakBrowser) => {
  await page.addInitScript(breakBrowser);
  await page.goto(inject('network').app);
  await landing();
  expect(await page.getByRole('alert').count()).toBe(0);
});

test('a missing script causes one reload, and then an error message', async () => {
  let loads = 0;
  page.on('domcontentloaded', () => (loads += 1));
  await page.route(/\/assets\/signed-out-screen-.*\.js/, (route) => route.fulfill({ status: 404 }));
  await page.goto(inject('network').app);
  await page.getByRole('alert').getByRole('button', { name: 'Reload' }).waitFor();
  // The first load counts 1 and the reload 2. A reload loop would count further.
  expect(loads).toBe(2);
});
