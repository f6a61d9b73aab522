// Sign-up: a new user follows an invite link, chooses a name, writes a message and saves the secret key.
import { readFile } from 'node:fs/promises';
import type { BrowserContext, Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { LAST_DATABASE_KEY } from '#src/core/names/storage-keys.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import {
  chooseFromAccountMenu,
  dialogsClosed,
  enterKey,
  mainChat,
  member,
  openLogin,
  signIn,
} from '../support/steps.ts';

/**
 * These tests take relays down and hold back their answers, so they run on relays of their own.
 */
const { browser, network } = await openOwnRelays();
const devices: BrowserContext[] = [];

afterEach(async () => {
  // `splice(0)` empties the list while returning its contents, so each device is closed once and
  // the next test starts with none. They are closed before the reset, so no page of the old test
  // is still connected to the network.
  await Promise.all(devices.splice(0).map((device) => device.close()));
  network.reset();
});

async function openDevice(): Promise<BrowserContext> {
  const device = await network.openDevice(browser);
  // Tests can't operate the system's file picker. Without it, the key is saved as a download.
  await device.addInitScript(() => Reflect.deleteProperty(globalThis, 'showSaveFilePicker'));
  devices.push(device);
  return device;
}

const nameField = (page: Page) => page.getByLabel('Your name');
const textBox = (page: Page) => page.getByRole('textbox', { name: 'Message #Chat' });
const shownWords = (page: Page) => page.evaluate(() => document.body.innerText);

/**
 * Suits only a device without a started sign-up. After one, the link leads directly to the name
 * field, and the button awaited here wouldn't appear.
 */
async function openInvite(device: BrowserContext): Promise<Page> {
  const page = await device.newPage();
  await page.goto(network.inviteUrl);
  await page.getByRole('button', { name: 'Create account and join' }).waitFor();
  return page;
}

/** Accepts the invite with a new account of this name, and waits for the chat. */
async function arrive(device: BrowserContext, name: string): Promise<Page> {
  const page = await openInvite(device);
  await page.getByRole('button', { name: 'Create account and join' }).click();
  await nameField(page).fill(name);
  await page.getByRole('button', { name: 'Continue' }).click();
  await textBox(page).waitFor();
  return page;
}

test('three screens lead from the invite link to the first message, without technical terms', async () => {
  const page = await openInvite(await openDevice());
  // The words are collected screen by screen because each screen replaces the one before. They are
  // checked together further down.
  const words = [await shownWords(page)];
  await page.getByRole('button', { name: 'Create account and join' }).click();
  await nameField(page).fill('Nora');
  await page.getByRole('button', { name: 'Toucan' }).click();
  words.push(await shownWords(page));
  await page.getByRole('button', { name: 'Continue' }).click();

  await textBox(page).fill('Good morning from the new one');
  await page.keyboard.press('Enter');
  const own = page.getByRole('region', { name: 'Messages' }).getByRole('article').filter({ hasText: 'the new one' });
  await own.first().waitFor();
  expect(page.url()).toBe(mainChat());
  // The word boundaries let harmless words through: "key" and "keys" are found, but "monkey" is
  // not.
  expect(words.join('\n')).not.toMatch(/\b(keys?|relays?|nostr|nsec|npub|protocol)\b/i);
  // Others see a name and an avatar.
  const alice = await (await openDevice()).newPage();
  await signIn(alice, member('alice').nsec);
  const seen = alice.getByRole('article').filter({ hasText: 'the new one' }).first();
  await seen.getByText('Nora').waitFor();
  await seen.locator('.avatar [data-shown]').waitFor();
});

test('a sign-up survives a reload, continues in a second tab, and completes while a relay is down', async () => {
  const device = await openDevice();
  const page = await openInvite(device);
  await page.getByRole('button', { name: 'Create account and join' }).click();
  await nameField(page).fill('Ida');
  await page.getByRole('button', { name: 'Pig' }).click();
  // The reload comes before "Continue", so the name and the picture must have been kept while the
  // form was still unfinished.
  await page.reload();
  expect(await nameField(page).inputValue()).toBe('Ida');
  expect(await page.getByRole('button', { name: 'Pig' }).getAttribute('aria-pressed')).toBe('true');

  const otherTab = await device.newPage();
  // Goes to the link directly, since `openInvite` would wait for the first screen, which this tab
  // skips.
  await otherTab.goto(network.inviteUrl);
  expect(await nameField(otherTab).inputValue()).toBe('Ida');
  const [relay] = network.relays;
  // Only the first relay goes down, right before the sign-up is completed. Calling `script`
  // without arguments further down brings it back.
  relay.script({ down: true });
  await otherTab.getByRole('button', { name: 'Continue' }).click();
  // The invite is already accepted in the first tab, which goes on by itself: it opens the community, and shows what
  // only this relay has as soon as the relay is back.
  await page.getByRole('button', { name: 'Ida', exact: true }).first().waitFor();
  expect(page.url()).toBe(mainChat());
  relay.script();
  await textBox(page).waitFor({ timeout: 90_000 }); // the pause grows after each failed attempt
});

test('the app asks to save a new key until it is saved, and the saved key logs in on another device', async () => {
  const device = await openDevice();
  const page = await arrive(device, 'Vera');
  // The key hasn't been saved yet, so logging out must first warn of the loss. Cancelling keeps
  // the account for the remaining steps.
  await chooseFromAccountMenu(page, 'Vera', 'Log out');
  await page.getByText('Log out without it and this account is gone for good.').waitFor();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await dialogsClosed(page);

  // Moves the reminder to the past, as if an hour had gone by.
  const remind = () =>
    page.evaluate(() => {
      const key = Object.keys(localStorage).find((name) => name.startsWith('ostrel:key-backup-pending:'));
      if (key) localStorage.setItem(key, '{"remindAt":1}');
      return key !== undefined;
    });
  const dialog = page.getByRole('dialog', { name: 'Back up your secret key' });
  expect(await remind()).toBe(true);
  await page.reload();
  await dialog.getByRole('button', { name: 'Later' }).click();
  await dialogsClosed(page);
  expect(await remind()).toBe(true);
  await page.reload();
  // The wait is set up before the click, because a download that started earlier would be missed.
  const download = page.waitForEvent('download');
  await dialog.getByRole('button', { name: 'Save key' }).click();
  const nsec = await readFile(await (await download).path(), 'utf8');
  await dialog.waitFor({ state: 'detached' });
  // Saving must remove the pending entry, not just close the dialog, or the app would ask again.
  expect(await remind()).toBe(false);

  const otherDevice = await (await openDevice()).newPage();
  // The file's text is used exactly as saved, so it has to be accepted by the login form without
  // any editing.
  await signIn(otherDevice, nsec);
  await otherDevice.getByRole('button', { name: 'Vera', exact: true }).waitFor();
});

/**
 * Delays the relays' answers; otherwise the messages of a fast machine arrive before the loading screen can be seen.
 * Returns a function that releases the answers.
 */
function holdAnswers(): () => void {
  // A promise runs its function at once, so `answer` already holds the real `resolve` when it is
  // returned. The empty function only serves as an initial value.
  let answer = () => {};
  const held = new Promise<void>((resolve) => (answer = resolve));
  // All relays share one promise, so a single call releases them together, and requests made after
  // that are no longer held up.
  for (const relay of network.relays) relay.script({ holdRequests: () => held });
  return answer;
}

test('on a new device, the loading screen stays until messages are shown', async () => {
  const page = await (await openDevice()).newPage();
  await openLogin(page);
  await page.evaluate(() => {
    // The counter lives on the page's global object, where a later `evaluate` can read it. It
    // survives only without a full page load; after one it would be undefined, and the final check
    // would fail.
    const watched = Object.assign(globalThis, { framesBetween: 0 });
    const endMs = performance.now() + 10_000; // a machine that needs longer shows the page unfinished
    const countFrame = () => {
      // The loading screen counts as present if an `output` element contains "signing in" or
      // "signed in".
      const isCovered = [...document.querySelectorAll('output')].some(({ innerText }) =>
        /sign(ing|ed) in/.test(innerText),
      );
      // The gap under test: the start page has been left, but no message is there yet. Each frame
      // in this state without the loading screen adds one to the counter, and the test allows
      // none.
      const isOnTheWay = location.pathname !== '/' && document.querySelector('article') === null;
      if (isOnTheWay && !isCovered && performance.now() < endMs) watched.framesBetween++;
      requestAnimationFrame(countFrame);
    };
    countFrame();
  });
  // The answers are held before the key is entered, so that no message can arrive before the
  // loading screen has been seen.
  const answer = holdAnswers();
  await enterKey(page, member('bob').nsec);
  await page.getByText('signing in', { exact: true }).waitFor();
  answer();
  // Unlike a mere wait, a click needs the article to be reachable by the pointer, so it fails if
  // the loading screen still covers it.
  await page.getByRole('article').first().click();
  expect(await page.evaluate(() => (globalThis as unknown as { framesBetween: number }).framesBetween)).toBe(0);
});

test('the loading screen is shown again after the browser has emptied its databases', async () => {
  const page = await (await openDevice()).newPage();
  await signIn(page, member('bob').nsec);
  await page.getByRole('article').first().waitFor();
  // The app has to have written this entry before the databases go. Local storage isn't touched by
  // the deletion, so the entry is still there after the reload.
  await page.waitForFunction((key) => localStorage.getItem(key), LAST_DATABASE_KEY);
  await page.evaluate(async () => {
    // A database's name may be undefined in this listing, so `flatMap` drops such entries along
    // with those of other origin names.
    const names = (await indexedDB.databases()).flatMap(({ name }) => (name?.startsWith('ostrel:') ? name : []));
    await Promise.all(
      names.map(
        (name) => new Promise((resolve) => Object.assign(indexedDB.deleteDatabase(name), { onsuccess: resolve })),
      ),
    );
  });
  // The relays must be held before the reload, since the page asks them again as soon as it
  // starts.
  const answer = holdAnswers();
  await page.reload();
  await page.getByText('signing in', { exact: true }).waitFor();
  answer();
  await page.getByRole('article').first().click();
  await page.getByText('Any drafts and unsent messages from earlier visits are lost.').waitFor();
});
