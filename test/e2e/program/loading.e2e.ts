// What users can do on a page that has just opened, and on one that has lost its network.
import type { Browser, Page, Route } from 'playwright-core';
import { afterAll, beforeAll, expect, inject, test } from 'vitest';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { controlNetwork } from '../support/control-network.ts';
import { openBrowser } from '../support/open-browser.ts';
import { composerMenu, mainChat, member, signIn } from '../support/steps.ts';

/**
 * Drives pages while part of their scripts is held back, refused or cut off by a dead network. The
 * tests share one browser but open their own contexts, so storage and routes don't leak between
 * them. `arrive` returns a page whose chat has loaded once; several tests then restrict which
 * scripts may load, reload, and act before the rest is there. The last test instead waits for the
 * scripts, cuts the network and presses one control after another.
 */
let browser: Browser;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

async function arrive(name: string): Promise<Page> {
  // Requests that a service worker answers don't reach `page.route`, so with a worker the blocked
  // scripts could still come from its cache.
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  await signIn(page, member(name).nsec);
  await conversation(page).getByText(LAST_WORDS).waitFor();
  return page;
}

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
const composer = (page: Page) => page.getByRole('textbox', { name: 'Message #Chat' });

/** Blocks all scripts except those that the HTML itself names, which load at once. */
async function holdLaterScripts(
  page: Page,
  hold = (route: Route) => route.abort('internetdisconnected'),
): Promise<void> {
  // The HTML is read once, before the reload, to learn which scripts it names. A script counts as
  // named if its path occurs anywhere in that text.
  const html = await (await page.request.get(mainChat())).text();
  // The lookahead exempts paths that contain "worker" after `/assets/`: `/assets/page-1.js` is
  // caught, `/assets/my-worker-1.js` loads as usual.
  await page.route(/\/assets\/(?!.*worker).*\.js$/, (route) =>
    html.includes(new URL(route.request().url()).pathname) ? route.continue() : hold(route),
  );
}

test('a message written offline while the page loads is shown as pending, and sent once online', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  // The time makes the text unique, so the count of 0 on Bob's page can't be spoiled by an earlier
  // message.
  const place = `up there at ${Date.now()}`;
  const network = await controlNetwork(alice.context());
  await holdLaterScripts(alice);
  // `commit` returns as soon as the new document starts to arrive. Waiting for the load event
  // would miss the phase that this test is about.
  await alice.reload({ waitUntil: 'commit' });
  await composer(alice).waitFor();
  await network.cut();
  // Typed without clicking the composer first, so the page must have put the focus there by
  // itself, even without its later scripts.
  await alice.keyboard.type(`Is **anybody** ${place}?`);
  await alice.keyboard.press('Enter');
  // `aria-busy` marks the pending message. The text is expected without asterisks, so the
  // formatting must work before sending too.
  const message = conversation(alice)
    .locator('article[aria-busy]')
    .filter({ hasText: `Is anybody ${place}?` });
  await message.waitFor();
  expect(await composer(alice).inputValue()).toBe('');
  expect(await conversation(bob).getByText(place).count()).toBe(0);

  // The routes go first. Otherwise the scripts would still be refused after the network is back.
  await alice.unrouteAll();
  await network.restore();
  await conversation(bob).getByText(place).waitFor();
  // The locator is evaluated anew on each poll, and it matches only busy articles, so 0 means that
  // the message is no longer pending.
  await expect.poll(() => message.count()).toBe(0);
});

test('text typed after Ctrl+K on a page that has just opened goes to the search, not to the composer', async () => {
  const page = await arrive('greta');
  let release = () => {};
  // The promise runs its callback at once, so `release` is already the real resolver when the
  // first script is held.
  const released = new Promise<void>((resolve) => (release = resolve));
  // Held requests stay open instead of failing, so the page sees a slow network, not a broken one.
  await holdLaterScripts(page, (route) => released.then(() => route.continue()));
  await page.reload({ waitUntil: 'commit' });
  await composer(page).waitFor();
  await page.keyboard.press('Control+k');
  // This part, with its trailing space, is typed before the search can exist, and "handle" after
  // it is shown. The value checked below needs both parts, complete and in order.
  await page.keyboard.type('sanded the ');
  release();
  const search = page.getByRole('combobox', { name: 'Where would you like to go?' });
  await search.waitFor();
  await page.keyboard.type('handle');
  expect(await search.inputValue()).toBe('sanded the handle');
  await page.keyboard.press('Escape');
  expect(await composer(page).inputValue()).toBe('');
});

test('Alt with an arrow key opens the next channel before the rest of the page has loaded', async () => {
  const page = await arrive('greta');
  // Refuses files such as `page-1.js` and `settings-parts-1.js` for good, so the shortcut has to
  // work with the scripts that remain.
  await page.route(/\/assets\/(page|[a-z]+-parts)-[^/]*\.js$/, (route) => route.abort('internetdisconnected'));
  await page.reload({ waitUntil: 'commit' });
  await composer(page).waitFor();
  await page.getByRole('link', { name: 'antennas' }).waitFor();
  await page.keyboard.press('Alt+ArrowDown');
  // The composer's name contains the channel, so the one for #Chat goes away when another channel
  // opens.
  await composer(page).waitFor({ state: 'detached' });
});

test('a long press on a channel opens its menu once that has loaded, and never the channel', async () => {
  const page = await arrive('greta');
  let release = () => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  await holdLaterScripts(page, (route) => released.then(() => route.continue()));
  await page.reload({ waitUntil: 'commit' });
  await composer(page).waitFor();
  const { x, y } = (await page.getByRole('link', { name: 'antennas' }).boundingBox())!;
  // Playwright's own tap can't keep a finger down, so the touch is sent through the debugging
  // protocol of Chromium.
  const finger = await page.context().newCDPSession(page);
  await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 20, y: y + 10 }] });
  await page.waitForTimeout(1_000);
  await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  // Comes after the finger has been lifted: the page must remember the long press until the code
  // of the menu arrives.
  release();
  await page.getByRole('menuitem', { name: 'Copy link' }).waitFor();
  expect(page.url()).toBe(mainChat());
});

test('the landing page and the login form load without the code of later pages', async () => {
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  // These files are refused throughout. If the landing page or the login form needed one of them,
  // the waits below would time out.
  await page.route(/\/assets\/(reading|following|page)-[^/]*\.js$/, (route) => route.abort());
  await page.goto(inject('network').app);
  await page.getByRole('button', { name: 'Enter OSTREL' }).click();
  await page.getByLabel('Secret key or bunker URI').waitFor();
});

test('"Enter OSTREL" asks to check the connection while offline, and works once online', async () => {
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  await page.route(/\/assets\/.*(login-screen|toaster-view|-parts).*\.js$/, (route) =>
    route.abort('internetdisconnected'),
  );
  await page.goto(inject('network').app);
  const enter = page.getByRole('button', { name: 'Enter OSTREL' });
  await enter.waitFor();
  // Lets the files that the page loads ahead of time arrive or fail first, so that going offline
  // doesn't interrupt them.
  await page.waitForLoadState('networkidle');
  await page.context().setOffline(true);
  await enter.click();
  await page.getByText('Check your connection').waitFor();
  await page.context().setOffline(false);
  await page.unrouteAll();
  // The same page is used without a reload, so the failed first click must not keep the second one
  // from working.
  await enter.click();
  await page.getByLabel('Secret key or bunker URI').waitFor();
});

test('the account menu asks to check the connection while offline, and opens once online', async () => {
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  await page.route(/\/assets\/settings-parts.*\.js$/, (route) => route.abort('internetdisconnected'));
  await signIn(page, member('alice').nsec);
  await composerMenu(page).waitFor();
  await page.context().setOffline(true);
  // The name alone could match other buttons, so the button must also be one that opens a menu.
  const account = page.getByRole('button', { name: 'Alice', exact: true }).and(page.locator('[aria-haspopup=menu]'));
  await account.click();
  await page.getByText('Check your connection').waitFor();
  await page.context().setOffline(false);
  await page.unrouteAll();
  await account.click();
  await page.getByRole('menuitem', { name: 'Log out' }).waitFor();
});

/** Controls to press. Of the long list of messages, one stands for all. */
const PRESSABLE =
  ':is(button:enabled, a[href], [role=menuitem]):visible:not([aria-hidden] *, [inert] *, article:not([data-tried]) *)';

test('five seconds after loading, every control works offline or asks to check the connection', async () => {
  const page = await arrive('ines');
  const network = await controlNetwork(page.context());
  await page.reload();
  await composer(page).waitFor();
  await page.waitForTimeout(5_000);
  // A busy machine may still be loading after that. The services load last, and the one for groups is among them.
  const service = await page.waitForFunction(
    () => performance.getEntriesByType('resource').find(({ name }) => name.includes('/followed-groups-'))?.name,
  );
  // Resolves when the files that this one imports have loaded too.
  await page.evaluate(`import('${await service.jsonValue()}').then(() => {})`);
  await network.cut();
  // Paths of scripts that failed to load. As a set, it grows only when a file fails for the first
  // time, which is how `press` tells whether a control needed something new.
  const missing = new Set<string>();
  const faults: string[] = [];
  page.on('requestfailed', (request) => {
    const { pathname } = new URL(request.url());
    if (pathname.endsWith('.js')) missing.add(pathname);
  });
  page.on('pageerror', ({ message }) => faults.push(message));

  const targets = page.locator(PRESSABLE);
  // Lists the labels in the order of `targets`, so a position in this list is also the position
  // for `nth`.
  const labels = () =>
    targets.evaluateAll((elements) =>
      elements.map((element) => element.getAttribute('aria-label') ?? element.textContent),
    );
  // Looks the position up again for each press, since the controls on the page may have changed.
  // If the press makes no further script fail, the control counts as working; otherwise a text
  // about the connection must appear within five seconds. A missing notice is recorded instead of
  // thrown, so one run reports all such controls.
  const press = async (label: string) => {
    const known = missing.size;
    // A notice may cover the button for some seconds.
    await targets.nth((await labels()).indexOf(label)).click({ timeout: 20_000 });
    await page.waitForTimeout(200);
    if (missing.size === known) return;
    const notice = page.getByText(/connection/i).first();
    await notice
      .waitFor({ timeout: 5_000 })
      .catch(() => faults.push(`"${label}" waits for ${[...missing].slice(known).join(' ')}`));
  };
  const message = conversation(page).getByRole('article').filter({ hasText: LAST_WORDS });
  // Restores the same starting point before each press: menus closed, main channel open, a draft
  // written and one message hovered. The attribute is set each time, because a row that was
  // rendered anew would lack it, and `PRESSABLE` would skip its buttons.
  const goBack = async () => {
    await page.keyboard.press('Escape');
    // The first press only closes the search suggestions.
    if (await page.getByRole('search').count()) await page.keyboard.press('Escape');
    if (page.url() !== mainChat()) await page.getByRole('link', { name: /^Chat/ }).first().click();
    await composer(page).fill('a draft');
    await message.evaluate((row) => row.setAttribute('data-tried', ''));
    await message.hover();
    await message.getByRole('button', { name: 'More actions' }).waitFor();
  };

  await goBack();
  const pressed = new Set<string>();
  // The labels are read once, so controls that appear only after a press aren't tried. Controls
  // that share a label are pressed once.
  for (const label of await labels()) {
    if (pressed.has(label)) continue;
    pressed.add(label);
    await press(label);
    await goBack();
  }
  // Without a lower limit, the test would also pass if the selector matched hardly anything.
  expect(pressed.size).toBeGreaterThan(15);
  expect(faults).toEqual([]);
}, 180_000);
