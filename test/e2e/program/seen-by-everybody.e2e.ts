// Accessibility: larger text, higher contrast, and screen readers.
import type { BrowserContextOptions, Locator, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { DESK, openMemberPages, PHONE } from '../support/member-pages.ts';
import { mainChat, pageFaults } from '../support/steps.ts';

const { arrive, openPage } = openMemberPages();

const lastMessage = (page: Page) => page.getByRole('article').filter({ hasText: LAST_WORDS });
const pageMenu = (page: Page) => page.getByRole('main').getByRole('button', { name: 'More options' }).first();
/**
 * The slash is added here, so paths are given without one, and an empty path opens the start page.
 */
const go = (page: Page, path: string) => page.goto(`${inject('network').app}/${path}`);

/**
 * Changes the theme in the stored settings, and then loads the chat so that the program starts
 * with it. The write has to come before the navigation, and somebody has to be signed in, because
 * the key contains the active public key.
 */
async function chooseTheme(page: Page, theme: string): Promise<void> {
  await page.evaluate((name) => {
    const key = `ostrel:app-config:${localStorage.getItem('ostrel:active-pubkey')}`;
    // An account without stored settings starts from an empty object. `theme` comes after the
    // spread, so it replaces a stored theme and leaves the other settings alone.
    localStorage.setItem(key, JSON.stringify({ ...JSON.parse(localStorage.getItem(key) ?? '{}'), theme: name }));
  }, theme);
  await page.goto(mainChat());
  await lastMessage(page).waitFor();
}

/** The most used views. Each function opens one, and returns an element that shows that it has loaded. */
const STATES: Readonly<Record<string, (page: Page) => Promise<Locator>>> = {
  chat: async (page) => {
    await page.goto(mainChat());
    return lastMessage(page);
  },
  'menu of the page': async (page) => {
    await pageMenu(page).click();
    return page.getByRole('menu');
  },
  search: async (page) => {
    // Continues from the menu that the entry before it opened. `isVisible` doesn't wait, so this
    // relies on the caller having waited for that menu. If the menu has no search item, it is
    // closed and the page's own button is used.
    const choice = page.getByRole('menuitem', { name: 'Search messages' });
    if (await choice.isVisible()) await choice.click();
    else {
      await page.keyboard.press('Escape');
      await page.getByRole('button', { name: 'Search messages' }).click();
    }
    return page.getByRole('listbox', { name: 'Search options' });
  },
  'ways to other places': async (page) => {
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
    await page.keyboard.press('Control+k');
    // The keys go to whatever has the focus, so the shortcut must have moved it to a text field
    // first. The two letters are enough to find the channel "antennas".
    await page.keyboard.type('an');
    return page.getByRole('option', { name: /antennas/ });
  },
  emoji: async (page) => {
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Emoji / Stickers' }).click();
    // Waits for a tab inside the picker, because the outer element can exist before its content is
    // drawn.
    return page.locator('em-emoji-picker').getByRole('tab').first();
  },
  'menu of a message': async (page) => {
    await page.keyboard.press('Escape');
    // With a mouse the menu of a message opens on a right click, and the function is done. Without
    // one it takes a long press, and a dialog appears instead of a menu.
    if (await page.evaluate(() => matchMedia('(pointer: fine)').matches)) {
      await lastMessage(page).click({ button: 'right' });
      return page.getByRole('menu');
    }
    // Playwright's own touchscreen can only tap, so holding a finger down needs the browser's
    // debugging protocol.
    const finger = await page.context().newCDPSession(page);
    const touch = (type: 'touchStart' | 'touchEnd', ...touchPoints: readonly { x: number; y: number }[]) =>
      finger.send('Input.dispatchTouchEvent', { type, touchPoints: [...touchPoints] });
    // New messages may have moved the text, and a busy page can lose a touch.
    const press = async () => {
      const words = page.getByText(LAST_WORDS).last();
      // Touches are given in coordinates of the visible area, so the text has to be scrolled into
      // view before it is measured. Both happen anew on each attempt.
      await words.scrollIntoViewIfNeeded();
      const { x, y } = (await words.boundingBox())!;
      await touch('touchStart', { x: x + 10, y: y + 10 });
      // The finger stays down for a second, so that the touch counts as a long press and not as a
      // tap.
      await page.waitForTimeout(1_000);
      await touch('touchEnd');
      return page.getByRole('dialog').isVisible();
    };
    // Each round makes a whole press and then reports whether the dialog is open, so no further
    // press follows a successful one.
    await expect.poll(press, { interval: 500 }).toBe(true);
    return page.getByRole('dialog');
  },
  'private messages': async (page) => {
    await go(page, 'dm');
    return page.getByRole('heading', { name: 'Messages' });
  },
  notifications: async (page) => {
    await go(page, 'notifications');
    return page.getByRole('heading', { name: 'Notifications' });
  },
  settings: async (page) => {
    await go(page, 'settings#appearance');
    return page.getByRole('slider', { name: 'Text size' });
  },
};

test.each<[string, BrowserContextOptions]>([
  ['a phone', PHONE],
  ['a desktop', DESK],
])('the most used views have no accessibility faults on %s', async (_, options) => {
  const visitor = await openPage(options);
  const faults: string[] = [];
  // Faults are collected with the name of their view, such as "search, dark", and compared once at
  // the end. One run therefore lists the faults of all views instead of stopping at the first.
  const check = async (page: Page, state: string) =>
    faults.push(...(await pageFaults(page)).map((fault) => `${state}: ${fault}`));
  // These two views are checked on a page where nobody has signed in.
  await go(visitor, '');
  await visitor.getByRole('button', { name: 'Enter OSTREL' }).click();
  await visitor.getByLabel('Secret key or bunker URI').waitFor();
  await check(visitor, 'sign-in');
  await go(visitor, 'privacy');
  await visitor.getByRole('heading', { name: 'Overview' }).waitFor();
  await check(visitor, 'privacy');

  const page = await arrive('ines', options);
  for (const theme of ['light', 'dark']) {
    await chooseTheme(page, theme);
    // The views open in the order in which they are written, on one page, and several start from
    // what the previous one left open. Moving or removing an entry can break the next. Nine views
    // in two themes make 18 checks for each device.
    for (const [state, open] of Object.entries(STATES)) {
      // The check must wait for the returned element, or it would examine a view that is still
      // loading.
      await (await open(page)).waitFor();
      await check(page, `${state}, ${theme}`);
    }
  }
  expect(faults).toEqual([]);
});

test('a pinch zooms the page, and swiping the zoomed page moves neither panes nor messages', async () => {
  const page = await arrive('farid', PHONE);
  const session = await page.context().newCDPSession(page);
  // The index serves as the identity of a finger, so the points have to keep their order from one
  // event to the next for a movement to continue the same touch.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...points: (readonly [x: number, y: number])[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints: points.map(([x, y], id) => ({ x, y, id })) });
  // `left` is how far the zoomed view has moved from the left edge of the layout, so it is 0 at
  // that edge.
  const view = () => page.evaluate(() => ({ scale: visualViewport!.scale, left: visualViewport!.offsetLeft }));
  // Two fingers start 20 pixels apart, at 185 and 205, and end 220 apart, at 85 and 305. The
  // result is the scale after they are lifted, so polling repeats the pinch until the page is
  // zoomed.
  const spread = async () => {
    await touch('touchStart', [185, 400], [205, 400]);
    for (const way of [20, 40, 60, 80, 100]) await touch('touchMove', [185 - way, 400], [205 + way, 400]);
    await touch('touchEnd');
    return (await view()).scale;
  };
  // While a page is busy starting, the browser may cancel its touches.
  await expect.poll(spread, { interval: 500 }).toBeGreaterThan(1.5);
  const left = async () => Math.round((await view()).left);
  // Moves one finger in five steps, for example from 60 over 116, 172, 228 and 284 to 340. The 2
  // pixels downwards keep the movement almost horizontal.
  const swipe = async (from: number, to: number) => {
    await touch('touchStart', [from, 400]);
    for (const share of [0.2, 0.4, 0.6, 0.8, 1]) await touch('touchMove', [from + (to - from) * share, 402]);
    await touch('touchEnd');
    return left();
  };
  // A swipe to the right brings the view to its left edge. That gives the next swipe, to the left,
  // a known start, so an offset above 50 proves that the view moved.
  await expect.poll(() => swipe(60, 340), { interval: 500 }).toBe(0);
  await expect.poll(() => swipe(340, 60), { interval: 500 }).toBeGreaterThan(50);
  // The swipes must have moved only the zoomed view: the channel list is still covered, and no
  // reply was begun.
  expect(await page.getByRole('link', { name: 'antennas' }).isVisible()).toBe(false);
  expect(await page.getByRole('button', { name: 'Cancel reply' }).count()).toBe(0);
});

test('at 400% zoom, message actions don’t cover the author, and the emoji picker fits the screen', async () => {
  // A window of 1280 by 1024 pixels has 320 by 256 left for the layout at 400%.
  const page = await arrive('farid', { viewport: { width: 320, height: 256 } });
  const message = lastMessage(page);
  await message.hover({ position: { x: 100, y: 30 } });
  const [actions, writer] = [message.getByRole('button', { name: 'More' }).first(), message.getByText('Farid').first()];
  await actions.waitFor();
  const [above, below] = [await actions.boundingBox(), await writer.boundingBox()];
  // The buttons may reach into the upper half of the name, but not to its middle. For a name at
  // 100 that is 20 high, they have to end above 110.
  expect(above!.y + above!.height).toBeLessThan(below!.y + below!.height / 2);

  await page.getByRole('button', { name: 'Emoji / Stickers' }).click();
  const category = page.locator('em-emoji-picker').getByRole('tab').first();
  const emoji = page.locator('em-emoji-picker .category button').first();
  // Gives the lower edge of an element, or null while it isn't shown. Null fails the comparison,
  // so polling goes on.
  const end = async (part: Locator) => {
    const box = await part.boundingBox();
    return box && box.y + box.height;
  };
  await Promise.all([category.waitFor(), emoji.waitFor()]);
  await expect.poll(() => end(category)).toBeLessThanOrEqual(256);
  // The first emoji has to end above the row of categories, or the row would cover it.
  expect(await end(emoji)).toBeLessThanOrEqual((await category.boundingBox())!.y);
});

test('with forced colours, the current link, the focused menu item and active switches stand out', async () => {
  const page = await arrive('farid', { ...DESK, forcedColors: 'active' });
  // The system chooses the palette, so the test compares two computed colours with each other and
  // expects no particular one.
  const fill = (part: Locator) => part.evaluate((element) => getComputedStyle(element).backgroundColor);
  expect(await fill(page.getByRole('link', { name: 'Chat' }).last())).not.toBe(
    await fill(page.getByRole('link', { name: 'antennas' })),
  );
  // Opened by keyboard, so that the first item has the focus and can be compared with the second,
  // which hasn't.
  await pageMenu(page).press('Enter');
  const rows = page.getByRole('menuitem');
  await expect.poll(async () => (await fill(rows.first())) !== (await fill(rows.nth(1)))).toBe(true);
  await go(page, 'settings#notifications');
  const switches = page.getByRole('switch');
  await switches.first().waitFor();
  const [on, off] = [page.getByRole('switch', { checked: true }), page.getByRole('switch', { checked: false })];
  // This needs at least one switch in each state, since `evaluate` waits for an element that
  // matches.
  expect(await fill(on.first())).not.toBe(await fill(off.first()));
});

test('a control covered by the search can’t be focused, and regains the focus afterwards', async () => {
  const page = await arrive('farid', PHONE);
  const menu = pageMenu(page);
  await menu.tap();
  await page.getByRole('menuitem', { name: 'Search messages' }).tap();
  const field = page.getByRole('textbox', { name: 'Search messages' });
  const hasFocus = (part: Locator) => part.evaluate((element) => element === document.activeElement);
  // The focus may move a moment after the search opens, so it is polled. Only then is the covered
  // button checked.
  await expect.poll(() => hasFocus(field)).toBe(true);
  expect(await menu.isVisible()).toBe(false);
  await page.getByRole('button', { name: 'Close search' }).press('Enter');
  // The focus has to return to the button that opened the menu, although the search was chosen
  // from an item of that menu.
  await expect.poll(() => hasFocus(menu)).toBe(true);
});
