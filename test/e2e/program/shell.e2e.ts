// The layout on phone, tablet and desktop, with touch, mouse and keyboard.
import type { Browser, BrowserContextOptions, Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, inject, test } from 'vitest';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { openBrowser } from '../support/open-browser.ts';
import { mainChat, member, pageFaults, signIn } from '../support/steps.ts';

const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };
const TABLET = { viewport: { width: 820, height: 1180 }, hasTouch: true, isMobile: true };
/**
 * As large as the tablet but without touch. The two expect different panes, which shows that the
 * layout depends on the kind of device and not on the width alone.
 */
const NARROW = { viewport: { width: 820, height: 1180 } };
const DESK = { viewport: { width: 1440, height: 900 } };

let browser: Browser;

// The tests share one browser. Each page gets a context of its own, so sign-ins and stored
// settings don't pass from one test to another.
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());

async function openPage(options: BrowserContextOptions): Promise<Page> {
  // `serviceWorkers` comes after the spread, so no caller can turn it back on. Without workers, a
  // reload gets nothing from a worker's cache.
  const context = await browser.newContext({ ...options, serviceWorkers: 'block' });
  return context.newPage();
}

const rail = (page: Page) => page.getByRole('navigation', { name: 'OSTREL' });
const channel = (page: Page, name: string) => page.getByRole('link', { name });

test.each<[string, BrowserContextOptions, { rail: boolean; list: boolean }]>([
  ['a phone', PHONE, { rail: false, list: false }],
  ['a tablet', TABLET, { rail: false, list: false }],
  ['a narrow window', NARROW, { rail: true, list: true }],
  ['a wide window', DESK, { rail: false, list: true }],
])(
  'the chat on %s shows the right panes, fits the screen and has no accessibility faults',
  async (_, options, seen) => {
    const page = await openPage({ ...options, reducedMotion: 'reduce' });
    await signIn(page, member('alice').nsec);
    await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
    for (const theme of ['light', 'dark']) {
      // The stored settings are changed behind the back of the running program, which is why a
      // reload follows. The key can be built only after signing in, because it contains the active
      // public key.
      await page.evaluate((name) => {
        const key = `ostrel:app-config:${localStorage.getItem('ostrel:active-pubkey')}`;
        localStorage.setItem(key, JSON.stringify({ ...JSON.parse(localStorage.getItem(key) ?? '{}'), theme: name }));
      }, theme);
      await page.reload();
      // The three answers are compared as one object, so polling ends only when all panes are
      // right in the same round.
      const parts = async () => ({
        chat: await page.getByRole('textbox', { name: 'Message #Chat' }).isVisible(),
        rail: await rail(page).isVisible(),
        list: await channel(page, 'antennas').isVisible(),
      });
      await expect.poll(parts).toEqual({ chat: true, ...seen });
      // The difference is how far the content reaches beyond the window: 400 pixels of content on
      // a phone 390 wide would give 10, and the page could be scrolled sideways.
      expect(await page.evaluate(() => document.documentElement.scrollWidth - window.innerWidth)).toBe(0);
      expect(await pageFaults(page)).toEqual([]);
    }
    await page.context().close();
  },
);

test('on a phone a swipe shows the channel list, a tap opens a channel, and Back returns to the list', async () => {
  const page = await openPage(PHONE);
  // Has to be registered before `signIn` loads the program, because it runs ahead of the page's
  // own scripts. The function travels as source text, so it can't use anything from its module.
  // `minimized` starts again from 0 on each load, and counts the calls of `minimizeApp`.
  await page.addInitScript(`
    const installPhoneShell = ${installPhoneShell.toString()};
    globalThis.minimized = 0;
    globalThis.shell = installPhoneShell('android', { App: { minimizeApp: async () => void (globalThis.minimized += 1) } });
  `);
  // Imitates the phone's Back button, which reaches the program as an event of the shell and not
  // as a step in the browser's history.
  const pressBack = () => page.evaluate(`shell.emit('App', 'backButton', {})`);
  await signIn(page, member('alice').nsec);
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();

  const touch = await page.context().newCDPSession(page);
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...points: { x: number; y: number }[]) =>
    touch.send('Input.dispatchTouchEvent', { type, touchPoints: points });
  // The finger travels 220 pixels to the right and only 5 down, so that the movement counts as a
  // swipe and not as scrolling.
  const swipe = async () => {
    await send('touchStart', { x: 40, y: 400 });
    for (const x of [80, 140, 200, 260]) await send('touchMove', { x, y: 405 });
    await send('touchEnd');
  };
  // While a page is busy starting, the browser may cancel its touches.
  const isUncovered = async () => {
    // Looks before it swipes, so a list that is already open isn't swiped again. A swipe reports
    // false, and the next round, half a second later, sees its effect.
    if (await rail(page).isVisible()) return true;
    await swipe();
    return false;
  };
  await expect.poll(isUncovered, { interval: 500 }).toBe(true);
  await channel(page, 'antennas').tap();
  await page.getByRole('textbox', { name: 'Message #antennas' }).waitFor();
  await expect.poll(() => channel(page, 'antennas').isVisible()).toBe(false);

  await pressBack();
  await expect.poll(() => rail(page).isVisible()).toBe(true);
  await rail(page).getByRole('link', { name: 'Feed' }).tap();
  await expect.poll(() => page.getByRole('navigation', { name: 'Feed views' }).isVisible()).toBe(true);
  await pressBack();
  await expect.poll(() => rail(page).isVisible()).toBe(true);
  // The first two presses of Back were spent on moving inside the program. Only the third, made
  // while the list is showing, may minimize it and raise the count to 1.
  expect(await page.evaluate('minimized')).toBe(0);
  await pressBack();
  await expect.poll(() => page.evaluate('minimized')).toBe(1);
  await page.context().close();
});

test('on a phone the browser’s Back returns from a channel to the community’s list', async () => {
  const { app, communityId } = inject('network');
  const page = await openPage(PHONE);
  await signIn(page, member('alice').nsec);
  // The address names a community but no channel, so a phone shows the list. This is the history
  // entry that Back has to reach.
  await page.goto(`${app}/c/${communityId}`);
  await channel(page, 'antennas').tap();
  await page.getByRole('textbox', { name: 'Message #antennas' }).waitFor();
  await page.goBack();
  await expect.poll(() => channel(page, 'antennas').isVisible()).toBe(true);
  await page.context().close();
});

test('the channel list can be widened and collapsed by keyboard, and stays so after a reload', async () => {
  const page = await openPage(DESK);
  await signIn(page, member('alice').nsec);
  // `clientWidth` leaves out borders, so 1 is added for the column's border: 231 inside makes 232.
  const width = () =>
    page
      .getByRole('complementary')
      .first()
      .evaluate((column) => column.clientWidth + 1);
  await page.getByRole('separator', { name: 'Resize channel list' }).press('ArrowRight');
  await expect.poll(width).toBe(232);
  await page.getByRole('button', { name: 'Collapse sidebar' }).press('Enter');
  await expect.poll(width).toBe(56);
  await page.reload();
  // The collapsed list still has to offer its links to the keyboard.
  await page.getByRole('link', { name: 'antennas' }).press('Enter');
  await page.getByRole('textbox', { name: 'Message #antennas' }).waitFor();
  // Read once without polling: by the time the channel is open, the column must already have its
  // collapsed width.
  expect(await width()).toBe(56);
  expect(await pageFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Expand sidebar' }).press('Enter');
  // Expanding has to restore the width set with the arrow key, so that width must survive both the
  // collapse and the reload.
  await expect.poll(width).toBe(232);
  // One step back has to lead from the channel to the main chat, so expanding the list must not
  // add a history entry of its own.
  await page.goBack();
  await page.waitForURL(mainChat());
  await page.context().close();
});

test('on a phone the browser’s Back closes only the topmost menu, sheet or dialog', async () => {
  const page = await openPage(PHONE);
  await signIn(page, member('alice').nsec);
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  const menu = page.getByRole('main').getByRole('button', { name: 'More options' });
  const card = page.getByRole('dialog', { name: 'Profile', exact: true });
  // The message is found by its words, and its first button opens the author's card.
  const farid = page.getByRole('article').filter({ hasText: 'I bring the long cable' }).getByRole('button').first();
  // Each pair holds a way to open something and the element that then appears. The members' dialog
  // is reached through the menu, so it also shows that one Back is enough after two steps.
  const ways: (readonly [open: () => Promise<void>, shown: Locator])[] = [
    [() => menu.tap(), page.getByRole('menu')],
    [
      async () => {
        await menu.tap();
        await page.getByRole('menuitem', { name: 'Members' }).tap();
      },
      page.getByRole('dialog', { name: 'Members' }),
    ],
    [() => farid.tap(), card],
    [() => page.getByRole('button', { name: 'Emoji / Stickers' }).tap(), page.locator('em-emoji-picker')],
  ];
  // Each round has to end on the uncovered chat, because the next one taps a control there.
  for (const [open, shown] of ways) {
    await open();
    await shown.waitFor();
    await page.goBack();
    await shown.waitFor({ state: 'hidden' });
    // Back must have been used up by closing the layer, without leaving the chat.
    expect(page.url()).toBe(mainChat());
  }

  await farid.tap();
  await page.getByRole('button', { name: 'View profile', exact: true }).tap();
  // The menu now lies over the card. The first Back may close only the menu, and the second closes
  // the card.
  await card.getByRole('button', { name: 'More actions' }).first().tap();
  await page.getByRole('menu').waitFor();
  await page.goBack();
  await page.getByRole('menu').waitFor({ state: 'hidden' });
  // Checked at once, without waiting, because the card must not have disappeared together with the
  // menu.
  expect(await card.isVisible()).toBe(true);
  await page.goBack();
  await card.waitFor({ state: 'hidden' });
  expect(page.url()).toBe(mainChat());

  // This is the page's own button, not the browser's. It uncovers the list while the address
  // remains that of the chat, so the final check expects the same address.
  await page.getByRole('main').getByRole('button', { name: 'Back' }).tap();
  await page.getByRole('button', { name: 'Community menu' }).tap();
  const unfolded = page.getByRole('button', { name: 'Invite people' });
  await unfolded.waitFor();
  await page.goBack();
  await unfolded.waitFor({ state: 'hidden' });
  expect(page.url()).toBe(mainChat());
  await page.context().close();
});
