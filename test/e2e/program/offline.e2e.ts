// The program opens without its web server, and a new release replaces it completely.
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { serveFolder } from '../../network/app-server.ts';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { openBrowser, PATIENCE_MS } from '../support/open-browser.ts';
import { freePortBase } from '../support/free-port-base.ts';
import { buildIn, writeNextBuild } from '../support/next-build.ts';
import { enterKey, mainChat, member, signIn } from '../support/steps.ts';

/**
 * Serves several builds of the program, one after another, from a web server that the test can
 * stop and replace. `beforeAll` prepares the builds once; each test then gets its own server and
 * browser context, starting with the first build. A new server takes over the port of the old one,
 * so the browser sees the same origin with a new release. `untilKept` is the point of
 * synchronisation: a server may only go away once the device has what it needs.
 */
const shared = inject('network').app;
const builtApp = join('.local', new URL(shared).port, 'app');

let browser: Browser;
let page: Page;
let temporary: string;
let releases: string[];
let port: number;
let server: Awaited<ReturnType<typeof serveFolder>>;
let settings: string;

beforeAll(async () => {
  browser = await openBrowser();
  temporary = await mkdtemp(join(tmpdir(), 'releases-'));
  const [second, third] = [join(temporary, '2'), join(temporary, '3')];
  await writeNextBuild(builtApp, second);
  // The third build is made from the second, not from the first, so the order of these two calls
  // matters.
  await writeNextBuild(second, third);
  releases = [builtApp, second, third];
  // The test's own servers hand out the same settings as the shared one, so their pages use the
  // same network.
  settings = await (await fetch(`${shared}/env.js`)).text();
});
afterAll(async () => {
  await browser.close();
  await rm(temporary, { recursive: true });
});
beforeEach(async () => {
  port = await freePortBase();
  server = await serveFolder(builtApp, port, settings);
  page = await (await browser.newContext({ reducedMotion: 'reduce', permissions: ['notifications'] })).newPage();
});
afterEach(async () => {
  await page.context().close();
  await server.close();
});

/**
 * Runs inside the page through `evaluate`, so it can't use variables of this file. Gives undefined
 * while no worker is active.
 */
const workerAddress = async () => (await navigator.serviceWorker.getRegistration())?.active?.scriptURL;
const conversation = (of: Page) => of.getByRole('region', { name: 'Messages' });
const buildOf = (of: Page) => of.locator('meta[name=build]').getAttribute('content');

/** Signs in on this test's own server, which serves the first release. */
async function arrive(name: string): Promise<void> {
  await page.goto(`http://localhost:${port}`);
  await page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).click();
  await enterKey(page, member(name).nsec);
  await conversation(page).getByText(LAST_WORDS).waitFor();
  await untilKept(await buildIn(builtApp));
}

/**
 * Waits until the device has cached the whole build and its worker is active. The debugger pauses each new worker for a
 * moment, and with it any page that opens at that time.
 */
async function untilKept(build: string): Promise<void> {
  // Both conditions are needed. An older worker can be active while the new build is still being
  // cached, and a filled cache doesn't show that its worker has taken over.
  const isKept = () =>
    page.evaluate(async (cacheName) => {
      const { active, waiting, installing } = (await navigator.serviceWorker.getRegistration()) ?? {};
      const isSettled = active?.state === 'activated' && !waiting && !installing;
      return isSettled && (await caches.match('/', { cacheName })) !== undefined;
    }, `sarvik-shell-${build}`);
  await expect.poll(isKept, { timeout: PATIENCE_MS }).toBe(true);
}

test('without the web server, the chat opens and accepts a message, which is sent once online', async () => {
  await arrive('ines');
  await server.close();
  await page.context().setOffline(true);
  const answer = await page.reload();
  // The server is closed, so this answer comes from the device. The security policy has to be
  // stored along with the page.
  expect(answer?.headers()['content-security-policy']).toContain("default-src 'none'");
  await conversation(page).getByText(LAST_WORDS).waitFor();
  const composer = page.getByRole('textbox', { name: 'Message #Chat' });
  const text = `Written in the tunnel at ${Date.now()}`;
  await composer.fill(text);
  await composer.press('Enter');
  await conversation(page).getByText(text).waitFor();

  // The relays are reachable again, but the web server isn't.
  await page.context().setOffline(false);
  const reader = await (
    await browser.newContext({ reducedMotion: 'reduce', permissions: ['notifications'] })
  ).newPage();
  // Uses `signIn` instead of `arrive`, because the server that `arrive` opens is closed.
  await signIn(reader, member('bob').nsec);
  await conversation(reader).getByText(text).waitFor();
  await reader.context().close();
});

test('an open tab keeps working with its build through two releases, and new pages load the newest one', async () => {
  await arrive('tomas');
  // A second page in the same context shares the worker and the caches with the first, which stays
  // open and isn't reloaded.
  const next = await page.context().newPage();
  for (const release of releases.slice(1)) {
    await server.close();
    server = await serveFolder(release, port, settings);
    await next.goto(mainChat().replace(shared, `http://localhost:${port}`));
    await untilKept(await buildIn(release));
    // The visit above may still be answered by the previous worker. Once the new build is kept, a
    // reload must show it.
    await next.reload();
    await conversation(next).getByText(LAST_WORDS).waitFor();
    expect(await buildOf(next)).toBe(await buildIn(release));
    // This page registers the worker with the name of its own build. If a request wakes the previous worker at the wrong
    // moment, Chromium activates the new one only when that has been idle for 30 seconds.
    await expect
      .poll(() => next.evaluate(workerAddress), { timeout: PATIENCE_MS })
      .toContain(encodeURIComponent(await buildIn(release)));
    // The next round replaces the server, so the worker must have settled again by then.
    await untilKept(await buildIn(release));
  }

  expect(await buildOf(page)).toBe(await buildIn(builtApp));
  const picker = page.waitForRequest(/emoji-picker-/);
  await page.getByRole('button', { name: 'Emoji / Stickers' }).click();
  // This request is made by Node, not by the page, so no service worker answers it. The 404 shows
  // that the server no longer has the file, and the search box below that the open tab got it from
  // the device.
  expect((await fetch((await picker).url())).status).toBe(404);
  await page.getByRole('searchbox').waitFor();
});

test('a reload gets the next release even if it can’t be cached, and the cached one is used offline', async () => {
  await arrive('ines');
  const broken = join(temporary, 'broken');
  await writeNextBuild(builtApp, broken);
  // One missing file keeps the build from being cached completely, while the page itself still
  // opens.
  const part = (await readdir(join(broken, 'assets'))).find((name) => name.startsWith('emoji-picker-'));
  await rm(join(broken, 'assets', part ?? ''));
  await server.close();
  server = await serveFolder(broken, port, settings);
  // Two reloads get the broken release from the server. Before the third, the server is closed,
  // and the first release must answer from the cache, untouched by the failed attempt.
  for (const release of [broken, broken, builtApp]) {
    if (release === builtApp) await server.close();
    await page.reload();
    await conversation(page).getByText(LAST_WORDS).waitFor();
    expect(await buildOf(page)).toBe(await buildIn(release));
  }
});
