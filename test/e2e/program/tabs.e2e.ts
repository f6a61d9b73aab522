// One account in two tabs: messages, settings and unfinished work are shared.
import type { Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { memberNamed } from '../../network/seed-members.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { chooseFromAccountMenu, enterKey, mainChat, member, signIn } from '../support/steps.ts';
import { chatTextsOn } from '../support/written-messages.ts';

/** Counted from the moment in which the network is back. */
const LEAVES_WITHIN = { timeout: 10_000 };

/**
 * Awaited at the top level, so the browser and the relays are ready before the first test is
 * registered. All tests here share them, which is why the relays are reset after each one.
 */
const { browser, network } = await openOwnRelays();
const tabs: Page[] = [];

afterEach(async () => {
  // Taking the tabs out with splice leaves an empty list for the next test. Only the first tab of
  // a device is listed, but closing its context closes the tabs opened beside it as well. This
  // comes before the reset, so that no open tab can write to relays that were just reset.
  await Promise.all(tabs.splice(0).map((tab) => tab.context().close()));
  network.reset();
});

const composer = (tab: Page) => tab.getByRole('textbox', { name: 'Message #Chat' });
/**
 * Matches part of the text, so several rows can fit. Playwright refuses to wait for or click an
 * ambiguous locator, hence the first() at some calls.
 */
const message = (tab: Page, text: string) =>
  tab.getByRole('region', { name: 'Messages' }).getByRole('article').filter({ hasText: text });
/**
 * Writes into whichever conversation is open, and returns once the message is visible in the same
 * tab. That doesn't mean that a relay has it, so it also works offline.
 */
async function write(tab: Page, text: string): Promise<void> {
  await tab.getByRole('textbox', { name: /^Message / }).fill(text);
  await tab.keyboard.press('Enter');
  await message(tab, text).first().waitFor();
}

/** Opens the main chat in two tabs. */
async function openTabs(name: string): Promise<[Page, Page]> {
  const device = await network.openDevice(browser);
  const first = await device.newPage();
  tabs.push(first);
  await signIn(first, member(name).nsec);
  await composer(first).waitFor();
  return [first, await openTab(first)];
}
/**
 * The new tab belongs to the same browser context and therefore shares its storage with the other
 * one, like two tabs of one user.
 */
async function openTab(beside: Page, address = mainChat()): Promise<Page> {
  const tab = await beside.context().newPage();
  await tab.goto(address);
  await tab.getByRole('textbox', { name: /^Message / }).waitFor();
  return tab;
}

/**
 * Affects every tab of the context, not just the given one, which merely has to be a tab that
 * leads to the context. The relays are taken down as well.
 */
async function setOffline(tab: Page, isOffline: boolean): Promise<void> {
  for (const relay of network.relays) relay.script({ down: isOffline });
  await tab.context().setOffline(isOffline);
}

test('a message written offline is sent once by another tab after its own tab was closed', async () => {
  const [first, second] = await openTabs('ines');
  await setOffline(first, true);
  await write(first, 'Written in the lift');
  // The second tab must know the message before the first is closed, since it has to send it
  // afterwards.
  await message(second, 'Written in the lift').waitFor();
  await first.close();
  await setOffline(second, false);
  await expect.poll(() => chatTextsOn(network.relays[0]), LEAVES_WITHIN).toContain('Written in the lift');
  // Leaves time for a duplicate to appear, which the count below would then reveal.
  await second.waitForTimeout(1_000);
  expect(await message(second, 'Written in the lift').count()).toBe(1);
});

test('a direct message written offline is sent by another tab after its own tab was closed', async () => {
  const [first, second] = await openTabs('ines');
  await first.getByRole('link', { name: /^Direct messages/ }).click();
  await first.getByRole('complementary').getByRole('button', { name: 'New message' }).click();
  const field = first.getByRole('searchbox', { name: /^Search a name/ });
  await field.fill('Bob');
  await first.locator('main').getByRole('button', { name: /^Bob/ }).waitFor();
  await field.press('Enter');
  await write(first, 'Before');
  // The content is encrypted, so Bob's messages are recognised by a tag that carries his public
  // key.
  const toBob = () =>
    network.relays[0].events.filter(({ tags }) => tags.some(([, value]) => value === memberNamed('bob').pubkey)).length;
  await expect.poll(toBob).toBeGreaterThan(0);
  // The first message may cause several events. They have to be counted before the baseline is
  // taken, or a late one would pass for the second message: with a baseline of 2, a third event
  // ends the test.
  await first.waitForTimeout(2_000);
  const before = toBob();
  await setOffline(first, true);
  await write(first, 'Between two floors');
  // No user closes a tab faster than this.
  await first.waitForTimeout(300);
  await first.close();
  await setOffline(second, false);
  await expect.poll(toBob, LEAVES_WITHIN).toBeGreaterThan(before);
});

test('both tabs warn of an unsent message before a logout, and discarding it in one removes it in both', async () => {
  const [first, second] = await openTabs('ines');
  await chooseFromAccountMenu(first, 'Inês Duarte', 'Add another account');
  await enterKey(first, member('bob').nsec);
  await composer(first).waitFor();
  await composer(second).waitFor();
  // The second tab has to follow the switch to Bob, because the menus below are opened under his
  // name.
  await expect
    .poll(() => second.getByRole('button', { name: 'Bob Lindqvist', exact: true }).count())
    .toBeGreaterThan(0);

  // The relays stay reachable but refuse events, so the message remains unsent while both tabs are
  // online.
  for (const relay of network.relays) relay.script({ refuseEvents: 'blocked: full' });
  await write(first, 'Nobody takes this');
  await message(second, 'Nobody takes this').getByRole('button', { name: 'Discard' }).waitFor();
  // Two tabs with two menu items each make four warnings. Cancelling leaves the account and the
  // message as they were for the next round.
  for (const tab of [second, first]) {
    for (const [item, title] of [
      ['Log out', 'Log out?'],
      ['Inês Duarte', 'Switch accounts?'],
    ] as const) {
      await chooseFromAccountMenu(tab, 'Bob Lindqvist', item);
      const dialog = tab.getByRole('alertdialog', { name: title });
      await dialog.getByText('A message hasn’t been sent yet').waitFor();
      await dialog.getByRole('button', { name: 'Cancel' }).click();
    }
  }
  await message(second, 'Nobody takes this').getByRole('button', { name: 'Discard' }).click();
  for (const tab of [first, second]) await message(tab, 'Nobody takes this').waitFor({ state: 'detached' });
});

test('each tab keeps its own draft, and a sent text is removed from the drafts of all tabs', async () => {
  const [first, second] = await openTabs('ines');
  const long = 'About the roof, in all detail: first of all';
  await composer(first).fill(long);
  // Without this pause the field of the second tab would be found empty even if the draft were
  // about to arrive there.
  await first.waitForTimeout(1_000);
  expect(await composer(second).inputValue()).toBe('');
  await write(second, 'Yes');
  // A tab opened later takes over the saved draft, whereas the second tab, already open, stays
  // empty.
  const third = await openTab(first);
  await expect.poll(() => composer(third).inputValue()).toBe(long);
  await first.reload();
  await expect.poll(() => composer(first).inputValue()).toBe(long);
  expect(await composer(second).inputValue()).toBe('');

  await composer(first).press('Enter');
  await message(first, long).waitFor();
  // The third tab holds a copy of the text that was sent, which must go too, or it could be sent
  // twice.
  for (const tab of [first, second, third]) await expect.poll(() => composer(tab).inputValue()).toBe('');
  await composer(second).fill('Left behind');
  await second.waitForTimeout(1_000);
  await second.close();
  const next = await openTab(first);
  await expect.poll(() => composer(next).inputValue()).toBe('Left behind');
});

test('a message hidden in one tab is hidden in the other tab too', async () => {
  const [first, second] = await openTabs('ines');
  const text = 'Ours only reaches the stairs.';
  // Makes sure that the second tab has shown the message, since a count of 0 would also be true
  // before it has loaded.
  await message(second, text).first().waitFor();
  await message(first, text).first().click({ button: 'right' });
  await first.getByRole('menuitem', { name: 'Moderation' }).click();
  await first.getByRole('menuitem', { name: 'Hide message' }).click();
  for (const tab of [first, second]) await expect.poll(() => message(tab, text).count()).toBe(0);
});
