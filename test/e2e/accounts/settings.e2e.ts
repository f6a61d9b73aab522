// The settings on desktop and phone: searching, keyboard and touch use, and saving.
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { recordingLock } from '#src/core/names/locks.ts';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { chooseFromAccountMenu, pageFaults } from '../support/steps.ts';

/**
 * Each test arrives as a different member, so the settings that one test saves don't become the
 * starting point of another.
 */
const { arrive } = openMemberPages();

/**
 * The part after `#` selects a section: `muted` leads to `/settings#muted`. Without a target the
 * fragment is empty and no section is named.
 */
const openSettings = (page: Page, target = '') => page.goto(`${inject('network').app}/settings#${target}`);
/**
 * Gives the computed colour as text, so two themes or two devices can be compared without knowing
 * any theme's actual colour.
 */
const background = (page: Page) => page.evaluate(() => getComputedStyle(document.body).backgroundColor);

/**
 * A list of blocked people with one entry. It has no time yet, because the phone test adds
 * `created_at` when it signs the event.
 */
const BLOCKED_GRETA = { kind: 10_000, tags: [['p', memberNamed('greta').pubkey]], content: '' };

/** Publishes an event as another client of the same user would. */
const publish = (page: Page, event: NostrEvent) =>
  page.evaluate(
    async ({ event, relays }) => {
      // This function runs inside the page and can't see the test's variables, so the event and
      // the relay addresses are handed over as an argument.
      const answers = relays.map((url) => {
        const socket = new WebSocket(url);
        // A socket can't send before it is open, so the event goes out from the `open` listener.
        socket.addEventListener('open', () => socket.send(JSON.stringify(['EVENT', event])));
        return new Promise<void>((resolve) => {
          // The relay may ask for authentication first.
          socket.addEventListener('message', ({ data }) => String(data).startsWith('["OK"') && resolve());
        });
      });
      // Returns once each relay has answered with `OK`. A relay that never does so keeps the test
      // waiting until its time limit.
      await Promise.all(answers);
    },
    { event, relays: inject('network').relays },
  );

test('a theme applies immediately and on other devices; text size and effects survive a reload', async () => {
  const page = await arrive('yuki');
  // A second session of the same member, which stands for the other device. It is never touched,
  // so a change of its background must come from the first one.
  const other = await arrive('yuki');
  await chooseFromAccountMenu(page, 'Yuki Mori', 'Settings');
  const settings = page.getByRole('dialog', { name: 'Settings' });
  const openAppearance = () => settings.getByRole('button', { name: 'Appearance' }).click();
  await openAppearance();
  await settings.getByRole('button', { name: 'Dark' }).click();
  // The background is read after each choice. The comparison shows that Ocean differs from Dark,
  // so the later checks against `ocean` can't pass with the dark theme still in place.
  const dark = await background(page);
  await settings.getByRole('button', { name: 'Ocean' }).click();
  const ocean = await background(page);
  expect(ocean).not.toBe(dark);
  // Polls because the theme has to travel to the other session first, whereas the page where it
  // was chosen is read at once.
  await expect.poll(() => background(other)).toBe(ocean);

  const slider = settings.getByRole('slider', { name: 'Text size' });
  await slider.press('ArrowRight');
  await slider.press('ArrowRight');
  await settings.getByRole('switch', { name: 'Stop animations' }).waitFor();
  await settings.getByText('Remove blur').click();
  await page.reload();
  // Locators are looked up anew at each use, so `settings` also finds the dialog that is shown
  // after the reload.
  await openAppearance();
  await expect.poll(() => page.getByRole('switch', { name: 'Remove blur' }).isChecked()).toBe(false);
  // Two key presses on the slider must have led to 110. Taken as a percentage of the browser's
  // usual 16px, that gives the 17.6px expected of the root element below.
  expect(await page.getByRole('slider', { name: 'Text size' }).inputValue()).toBe('110');
  expect(await page.evaluate(() => getComputedStyle(document.documentElement).fontSize)).toBe('17.6px');
  expect(await background(page)).toBe(ocean);
});

test('no theme causes accessibility faults', async () => {
  const page = await arrive('lin');
  await openSettings(page, 'appearance');
  const themes = page.getByRole('main').locator('button[aria-pressed]');
  // `allTextContents` doesn't wait for elements, so without this line the list could be read while
  // it is still empty.
  await themes.first().waitFor();
  const names = await themes.allTextContents();
  // Guards against a selector that finds too little: with no themes, the loop would check nothing
  // and the test would still pass.
  expect(names.length).toBeGreaterThan(15);
  const faults: string[] = [];
  // Faults are collected with the theme's name and compared at the end, so one run reports the
  // faults of all themes and doesn't stop at the first.
  for (const [at, name] of names.entries()) {
    await themes.nth(at).click();
    faults.push(...(await pageFaults(page)).map((fault) => `${name}: ${fault}`));
  }
  expect(faults).toEqual([]);
});

test('the settings search finds a setting by title, description or help text, and can change it there', async () => {
  const page = await arrive('sven', PHONE);
  await openSettings(page);
  await page.getByRole('button', { name: 'Search settings' }).tap();
  const search = page.getByRole('searchbox', { name: 'Search settings…' });
  // Takes the visible direct children of the settings body, one text per row. The first line of
  // each text is compared with the expected title.
  const found = () => page.locator('[data-settings-body] > :visible').allInnerTexts();
  // Each query must leave exactly one row. The first one also covers capitals and a double space:
  // "TEXT  size" still has to find "Text size".
  for (const [query, row] of [
    ['TEXT  size', 'Text size'],
    ['utm_', 'Clean up links'],
    ['corsfix', 'Proxy addresses'],
    ['bridge reconnecting', 'Always show bridged messages'],
    ['encrypted ones', 'Media cache'],
  ] as const) {
    await search.fill(query);
    // Polls until the filter has been applied, since the rows of the previous query may still be
    // visible right after `fill`.
    await expect.poll(async () => (await found()).map((text) => text.split('\n')[0])).toEqual([row]);
  }
  // The switch is tapped while the search still filters the list. Opening the section itself
  // further down then shows that the change holds outside the search.
  await search.fill('tracking');
  await page.getByRole('switch', { name: 'Clean up links' }).tap();
  await search.fill('zebra');
  await page.getByText('No settings match “zebra”.').waitFor();
  await openSettings(page, 'links');
  await expect.poll(() => page.getByRole('switch', { name: 'Clean up links' }).isChecked()).toBe(false);
});

test('a word can be muted by keyboard, and Escape leads back to the chat', async () => {
  const page = await arrive('jules');
  const message = page.getByRole('article').filter({ hasText: LAST_WORDS });
  // The message must be seen before the word is muted. Otherwise its absence at the end could just
  // mean that it had not loaded yet.
  await message.waitFor();
  const button = page.getByRole('button', { name: 'Settings' }).first();
  await button.press('Enter');
  const settings = page.getByRole('dialog', { name: 'Settings' });
  await settings.getByRole('button', { name: 'Privacy & safety' }).press('Enter');
  await settings.getByRole('button', { name: 'Muted words' }).press('Enter');
  const field = settings.getByRole('textbox', { name: 'Add muted word' });
  await field.fill('  CABLE ');
  await field.press('Enter');
  // `focus` waits for the button to exist, so the word has been added before Escape is pressed,
  // and the key press no longer starts in the text field.
  await settings.getByRole('button', { name: 'Unmute CABLE' }).focus();
  // Escape goes up one level at a time: the first press leads from the muted words to "Privacy &
  // safety", the second closes the dialog.
  await page.keyboard.press('Escape');
  await settings.getByRole('heading', { name: 'Privacy & safety' }).waitFor();
  await page.keyboard.press('Escape');
  await settings.waitFor({ state: 'detached' });
  // Closing must return the focus to the button that opened the dialog, or a keyboard user would
  // lose their place.
  await expect.poll(() => button.evaluate((element) => element === document.activeElement)).toBe(true);
  await message.waitFor({ state: 'detached' });
});

test('on a phone a link opens a settings section, Back leads up to the list, and each section fits', async () => {
  const page = await arrive('mateo', PHONE);
  // Nostr counts time in whole seconds, hence the division. For this kind the newest event of an
  // author replaces the earlier ones, so the current time makes this list the valid one.
  await publish(page, memberNamed('mateo').sign({ ...BLOCKED_GRETA, created_at: Math.floor(Date.now() / 1_000) }));
  await openSettings(page, 'muted');
  await page.getByRole('heading', { name: 'Blocked people' }).waitFor();
  await page.getByText('Greta').waitFor();
  await page.getByRole('button', { name: 'Unblock' }).tap();
  await page.getByText("You haven't blocked anyone.").waitFor();
  const back = page.getByRole('button', { name: 'Back', exact: true });
  // The page was opened by a link straight into a subsection, so Back can't rely on earlier steps:
  // it has to lead to the parent section, and then to the list.
  await back.tap();
  await page.getByRole('heading', { name: 'Privacy & safety' }).waitFor();
  await back.tap();
  const entries = page.getByRole('navigation', { name: 'Settings' }).getByRole('listitem').getByRole('button');
  // The count stays valid throughout the loop because each round ends with Back, which returns to
  // the same list.
  const count = await entries.count();
  for (let at = 0; at < count; at++) {
    await entries.nth(at).tap();
    await page.locator('[data-settings-section]').first().waitFor();
    // The difference between the content's width and the window's. Zero means that nothing sticks
    // out and the page can't be scrolled sideways.
    expect(await page.evaluate(() => document.documentElement.scrollWidth - innerWidth)).toBe(0);
    expect(await pageFaults(page)).toEqual([]);
    await back.tap();
  }
  // Without this check, an empty list would skip the loop and pass unnoticed.
  expect(count).toBeGreaterThan(5);
});

test('clearing call recordings needs a confirmation', async () => {
  const page = await arrive('amara');
  // Reads the names from the browser's private file system. The folder is opened without `create`,
  // so this rejects if the folder doesn't exist; the step below creates it first.
  const recordings = () =>
    page.evaluate(async () => {
      const root = await navigator.storage.getDirectory();
      const names: string[] = [];
      for await (const name of (await root.getDirectoryHandle('sarvik-call-recordings')).keys()) names.push(name);
      return names;
    });
  await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory();
    const folder = await root.getDirectoryHandle('sarvik-call-recordings', { create: true });
    await folder.getFileHandle('call.webm', { create: true });
  });
  // As if another tab were still recording. Otherwise, the page removes what it can't save.
  await page.addInitScript(
    (lock) => void navigator.locks.request(lock, () => new Promise(() => {})),
    recordingLock('call.webm'),
  );
  // An init script runs only when a document loads, so this navigation has to follow it. The
  // lock's promise never settles, and the lock is therefore held for as long as the page lives.
  await openSettings(page, 'storage');
  const clear = page.getByRole('button', { name: 'Clear Unsaved call recordings' });
  await clear.click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  // The cancelled attempt must leave the file in place. Only then does the empty list at the end
  // prove that the confirmation deleted it.
  expect(await recordings()).toEqual(['call.webm']);
  await clear.click();
  await page.getByRole('button', { name: 'Delete' }).click();
  await clear.waitFor({ state: 'detached' });
  expect(await recordings()).toEqual([]);
});
