// Chatting with the keyboard only on a desktop, and with touch only on a phone.
import type { BrowserContext, BrowserContextOptions, Locator, Page } from 'playwright-core';
import { afterEach, expect, inject, test } from 'vitest';
import { APP_CONFIG_STORAGE_KEY } from '#src/core/names/storage-keys.ts';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { mainChat, member, signIn } from '../support/steps.ts';

/**
 * Touch has to be switched on here, because Playwright refuses tap() in a context without it.
 */
const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };
/** The part of the screen that an on-screen keyboard leaves free. */
const ABOVE_KEYBOARD = { width: 390, height: 500 };

/**
 * The browser and the relays are started once and shared by the tests of this file, which is why
 * the network is reset after each test.
 */
const { browser, network } = await openOwnRelays();
const devices: BrowserContext[] = [];

afterEach(async () => {
  // The devices are closed before the reset, so no open page is still connected while the network
  // starts over.
  await Promise.all(devices.splice(0).map((device) => device.close()));
  network.reset();
});

async function openPage(options?: BrowserContextOptions): Promise<Page> {
  const device = await network.openDevice(browser, options);
  devices.push(device);
  return device.newPage();
}
/** Another user, on whose device the tests check the results. */
async function openWitness(): Promise<Page> {
  // Waiting for the last seeded message means that Bob's conversation is loaded before a test
  // begins to write.
  const page = await openPage();
  await signIn(page, member('bob').nsec);
  await message(page, LAST_WORDS).waitFor();
  return page;
}

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
/**
 * Takes the newest match, because a text can also stand in an earlier message.
 */
const message = (page: Page, text: string) => conversation(page).getByRole('article').filter({ hasText: text }).last();
const composer = (page: Page, channel = 'Chat') => page.getByRole('textbox', { name: `Message #${channel}` });

test('a member can sign in, chat, navigate and log out by keyboard without losing the focus', async () => {
  const [page, bob] = await Promise.all([openPage(), openWitness()]);
  const { keyboard } = page;
  // Each round looks first and presses the key only if the goal isn't reached. A press yields
  // undefined, so the poll goes round again after 10 ms. If the focus is already right, no key is
  // pressed at all.
  const pressUntil = (isThere: () => Promise<boolean>, key: string) =>
    expect.poll(async () => (await isThere()) || keyboard.press(key), { interval: 10 }).toBe(true);
  const isFocused = (target: Locator) => target.evaluate((element) => element === document.activeElement);
  // Only waits and presses nothing, so it proves that the program moved the focus itself. To walk
  // there with a key, use goTo.
  const focusIsOn = (target: Locator) => expect.poll(() => isFocused(target)).toBe(true);
  const goTo = (target: Locator, key: string) => pressUntil(() => isFocused(target), key);
  // The title may start with a count in brackets, so both "Chat · OSTREL" and "(2) Chat · OSTREL"
  // fit.
  const isCalled = (place: string) =>
    expect.poll(() => page.title()).toMatch(new RegExp(`^(\\(\\d+\\) )?${place} · OSTREL$`));
  const write = async (text: string) => {
    await keyboard.type(text);
    await keyboard.press('Enter');
  };
  /** Moves the focus from the composer to the newest message. The list of messages is a single tab stop. */
  const goToNewest = async () => {
    await pressUntil(() => page.locator('article:focus').isVisible(), 'Shift+Tab');
    await goTo(conversation(page).getByRole('article').last(), 'ArrowDown');
  };
  /** Opens the menu of the focused message, and picks an item. */
  const choose = async (name: string) => {
    // Shift+F10 is the usual key for a context menu, and it acts on whatever has the focus. A
    // message must therefore be focused before this is called.
    await keyboard.press('Shift+F10');
    const item = page.getByRole('menuitem', { name, exact: true });
    await item.waitFor();
    await goTo(item, 'ArrowDown');
    await keyboard.press('Enter');
  };

  await page.goto(inject('network').app);
  const enter = page.getByRole('button', { name: 'Enter OSTREL' });
  const key = page.getByLabel('Secret key or bunker URI');
  await goTo(enter, 'Tab');
  await keyboard.press('Enter');
  await focusIsOn(key);
  await keyboard.press('Escape');
  // Escape closes the login and must give the focus back to the button that opened it.
  await focusIsOn(enter);
  await keyboard.press('Enter');
  await focusIsOn(key);
  await write(member('greta').nsec);
  await focusIsOn(composer(page));
  await message(page, LAST_WORDS).waitFor();
  await isCalled('Chat');

  await keyboard.type('The **kettle** is on, @bob');
  await page.getByRole('option', { name: /Bob Lindqvist/ }).waitFor();
  // This Enter picks Bob from the suggestions and doesn't send. The message goes out with the
  // Enter after the exclamation mark.
  await keyboard.press('Enter');
  await write('!');
  // The text is found without its asterisks, so the formatting has been turned into a strong
  // element.
  await message(bob, 'The kettle is on').locator('strong', { hasText: 'kettle' }).waitFor();
  await message(bob, 'The kettle is on').getByText('@Bob Lindqvist').waitFor();

  // In an empty composer, the up arrow opens the member's own last message for editing.
  await keyboard.press('ArrowUp');
  await focusIsOn(page.getByRole('textbox', { name: 'Edit message' }));
  await write(' And the soup.');
  await focusIsOn(composer(page));
  await message(bob, 'And the soup.').getByText('(edited)').waitFor();

  await composer(bob).fill('Is there bread?');
  await bob.keyboard.press('Enter');
  const announcement = page.locator('[aria-live=polite]', { hasText: 'Bob Lindqvist: Is there bread?' });
  // The live region is meant for screen readers and may be hidden from view, so being attached is
  // enough.
  await announcement.waitFor({ state: 'attached' });
  await focusIsOn(composer(page));

  const handle = /I sanded the handle/;
  await keyboard.press('Control+K');
  await keyboard.type('sanded the handle');
  // Enter opens the selected result, so the search must have selected the right one first.
  await page.getByRole('option', { name: handle, selected: true }).waitFor();
  await keyboard.press('Enter');
  await focusIsOn(page.getByRole('article', { name: handle }));

  await goToNewest();
  // Two messages have followed the last seeded one, the kettle and the question about bread. From
  // the newest, two steps up therefore lead to LAST_WORDS.
  await keyboard.press('ArrowUp');
  await keyboard.press('ArrowUp');
  await choose('React with 👍');
  // After a reaction the focus returns to the message, so the next menu can be opened on it
  // directly.
  await focusIsOn(message(page, LAST_WORDS));
  await message(bob, LAST_WORDS).getByRole('button', { name: '👍, 1 reaction' }).waitFor();
  await choose('Reply');
  await focusIsOn(composer(page));
  await write('And the short one.');
  await message(bob, 'And the short one.')
    .getByRole('button', { name: /^Farid/ })
    .waitFor();

  await goToNewest();
  // The accessible name has to tell who wrote the message, whom it answers and what it says, in
  // this order.
  const answer = page.getByRole('article', { name: /^Greta Holm .* In reply to Farid .*And the short one\.$/ });
  await focusIsOn(answer);
  // Tab leads from the message to the button that names Farid, and Enter there jumps to the
  // message that was answered.
  await goTo(answer.getByRole('button', { name: /^Farid/ }), 'Tab');
  await keyboard.press('Enter');
  await focusIsOn(page.getByRole('article', { name: /^Farid/ }).filter({ hasText: LAST_WORDS }));
  await goTo(answer, 'ArrowDown');
  await choose('Delete message');
  // Cancel has the focus first, so a hasty Enter deletes nothing. Escape leaves the message in
  // place and returns the focus to it.
  await focusIsOn(page.getByRole('button', { name: 'Cancel' }));
  await keyboard.press('Escape');
  await focusIsOn(message(page, 'And the short one.'));
  await choose('Delete message');
  await goTo(page.getByRole('button', { name: 'Delete', exact: true }), 'Tab');
  await keyboard.press('Enter');
  // The deleted message was the last one, so the focus goes to the one before it and isn't lost
  // with the removed element.
  await focusIsOn(message(page, 'Is there bread?'));
  await message(bob, 'And the short one.').waitFor({ state: 'detached' });

  const antennas = page.getByRole('link', { name: /^antennas/ });
  await goTo(antennas, 'Shift+Tab');
  await keyboard.press('Enter');
  await composer(page, 'antennas').waitFor();
  // Changing the channel from the list leaves the focus on the link, so the member can go on
  // through the list.
  await focusIsOn(antennas);
  await isCalled('antennas');

  const settings = page.getByRole('button', { name: 'Settings' });
  await goTo(settings, 'Tab');
  await keyboard.press('Enter');
  await focusIsOn(page.getByRole('dialog', { name: 'Settings' }));
  await isCalled('Settings');
  await goTo(page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Appearance' }), 'Tab');
  await keyboard.press('Enter');
  const calm = page.getByRole('switch', { name: 'Reduce effects' });
  await goTo(calm, 'Tab');
  // The state is read first and its opposite expected, so the test doesn't depend on the default.
  const wasOn = await calm.isChecked();
  await keyboard.press('Space');
  await expect.poll(() => calm.isChecked()).toBe(!wasOn);
  await keyboard.press('Escape');
  await focusIsOn(settings);

  await goTo(page.getByRole('link', { name: 'Notifications' }), 'Shift+Tab');
  await keyboard.press('Enter');
  await focusIsOn(page.getByRole('heading', { name: 'Notifications' }));
  await isCalled('Notifications');
  await goTo(page.getByRole('link', { name: 'Chat' }), 'Shift+Tab');
  await keyboard.press('Enter');
  await focusIsOn(composer(page));
  await goTo(page.getByRole('link', { name: 'Direct messages' }), 'Shift+Tab');
  await keyboard.press('Enter');
  await focusIsOn(page.getByRole('heading', { name: 'Messages' }));
  await isCalled('Direct messages');

  // Greta's name is also a button on her messages. The second condition keeps only the one that
  // opens a menu.
  const account = page.getByRole('button', { name: 'Greta Holm' }).and(page.locator('[aria-haspopup=menu]'));
  await goTo(account, 'Tab');
  await keyboard.press('Enter');
  await page.getByRole('menu').waitFor();
  await keyboard.press('Escape');
  await focusIsOn(account);
  await keyboard.press('Enter');
  await goTo(page.getByRole('menuitem', { name: 'Log out' }), 'ArrowDown');
  await keyboard.press('Enter');
  await enter.waitFor();
});

test('a member can sign in, reply, edit, react and change the channel by touch on a phone', async () => {
  const [page, bob] = await Promise.all([openPage(PHONE), openWitness()]);
  // Playwright's own touchscreen offers just a tap. Holding and swiping need raw touch events,
  // which go through Chromium's debugging protocol.
  const touch = await page.context().newCDPSession(page);
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    touch.send('Input.dispatchTouchEvent', { type, touchPoints });
  // Moves one finger along a line at a height of 300 pixels. The numbers are the horizontal stops,
  // so swipe(40, 120, 200, 280) goes from left to right.
  const swipe = async (...way: number[]) => {
    await send('touchStart', { x: way[0]!, y: 300 });
    for (const x of way) await send('touchMove', { x, y: 300 });
    await send('touchEnd');
  };
  const sheet = page.getByRole('dialog');
  // The finger stays down until the sheet is there, so the test needn't know how long a press has
  // to last. The touch lands 10 pixels inside the text's box, since its very edge could miss.
  const hold = async (text: string) => {
    const { x, y } = (await conversation(page).getByText(text).first().boundingBox())!;
    await send('touchStart', { x: x + 10, y: y + 10 });
    await sheet.waitFor();
    await send('touchEnd');
  };
  // Inserts the text in one go without key presses, much as an on-screen keyboard does.
  const write = (text: string) => page.keyboard.insertText(text);
  // The whole height of the element must lie within the window, so a message that is half hidden
  // doesn't count.
  const isInView = (target: Locator) =>
    target.evaluate((element) => {
      const { top, bottom } = element.getBoundingClientRect();
      return top >= 0 && bottom <= window.innerHeight;
    });

  const { nsec, pubkey } = member('amara');
  // The setting has to be stored under the member's own key before the program starts. The missing
  // "dark" class after the login shows that it was read.
  await page.addInitScript(
    (key) => localStorage.setItem(key, '{"theme":"light"}'),
    `${APP_CONFIG_STORAGE_KEY}:${pubkey}`,
  );
  await page.goto(inject('network').app);
  await page.getByRole('button', { name: 'Enter OSTREL' }).tap();
  await page.getByLabel('Secret key or bunker URI').tap();
  await write(nsec);
  await page.getByRole('button', { name: 'Log in', exact: true }).tap();
  await message(page, LAST_WORDS).waitFor();
  expect(await page.evaluate(() => document.documentElement.classList.contains('dark'))).toBe(false);

  await hold(LAST_WORDS);
  await sheet.getByRole('button', { name: 'Reply', exact: true }).tap();
  await sheet.waitFor({ state: 'detached' });
  // The smaller window imitates an open keyboard: 344 of the 844 pixels are gone. The sent message
  // must still be in full view above it.
  await page.setViewportSize(ABOVE_KEYBOARD);
  await write('Class ends at four.');
  await page.getByRole('button', { name: 'Send message' }).tap();
  await expect.poll(() => isInView(message(page, 'Class ends at four.'))).toBe(true);
  await message(bob, 'Class ends at four.')
    .getByRole('button', { name: /^Farid/ })
    .waitFor();
  await page.setViewportSize(PHONE.viewport);

  await hold('Class ends at four.');
  await sheet.getByRole('button', { name: 'Edit message' }).tap();
  await page.getByRole('textbox', { name: 'Edit message' }).tap();
  await write(' Or five.');
  await page.getByRole('button', { name: 'Save' }).tap();
  await message(bob, 'Or five.').getByText('(edited)').waitFor();
  await hold('Or five.');
  await sheet.getByRole('button', { name: 'React with ❤️' }).tap();
  await message(bob, 'Or five.').getByRole('button', { name: '❤️, 1 reaction' }).waitFor();

  // The next gesture must work while the sheet is still closing.
  await hold('Or five.');
  // Taps near the top of the screen, outside the sheet, to close it. The swipe follows without
  // waiting for the sheet to be gone.
  await page.touchscreen.tap(200, 60);
  const antennas = page.getByRole('link', { name: /^antennas/ });
  // A busy browser may cancel touches.
  const uncover = async () => (await antennas.isVisible()) || swipe(40, 120, 200, 280);
  await expect.poll(uncover, { interval: 500 }).toBe(true);
  // The swipe only uncovers the list of channels. The address must still be that of the main chat,
  // so nothing was opened by accident.
  expect(page.url()).toBe(mainChat());
  await antennas.tap();
  await composer(page, 'antennas').waitFor();

  await page.getByRole('button', { name: 'Topics', exact: true }).tap();
  await page.getByRole('button', { name: 'Back to channels' }).tap();
  await page.getByRole('link', { name: 'Direct messages' }).first().tap();
  await page.getByRole('button', { name: 'New message' }).tap();
  const recipient = page.getByRole('searchbox', { name: /^Search a name/ });
  // Waits until the search field has the focus by itself, so that the member can type without
  // another tap.
  await recipient.and(page.locator(':focus')).waitFor();
});
