// Notifications while the program is open: those of the system, and the list of notifications.
import type { BrowserContextOptions, Page } from 'playwright-core';
import { afterEach, expect, inject, test } from 'vitest';
import { signSettingsDoc } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { deriveSettingsKeyring } from '#src/accounts/settings/keys/settings-keyring.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { Person } from '#src/dm/person.fixture.ts';
import { memberNamed, type MemberName, settingsRootOf } from '../../network/seed-members.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { countShownBy, keepNotifications, shownOn } from '../support/shown-notifications.ts';
import { mainChat, member, pageFaults, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

/** A new device has a lot to load, and read marks reach other devices with a delay. */
const PATIENT = { timeout: 90_000 };

// On the shared relays, messages of other test files would notify too.
const { browser, network } = await openOwnRelays();
// The browser and the relays serve the whole file. Contexts close first, so that no page of the
// finished test is still connected when the relays are reset.
afterEach(async () => {
  await Promise.all(browser.contexts().map((context) => context.close()));
  network.reset();
});

// A device that reads from both relays gets each event twice.
const publish = (event: NostrEvent): void => network.relays.forEach((relay) => relay.add(event));

/** Opens the main chat. What arrives from then on notifies, even before the page has loaded completely. */
async function arrive(name: MemberName): Promise<Page> {
  const options: BrowserContextOptions = {
    permissions: ['notifications'],
    reducedMotion: 'reduce',
    serviceWorkers: 'allow',
  };
  // Each call opens another device, so arriving twice under one name gives two devices of the same
  // account.
  const page = await (await network.openDevice(browser, options)).newPage();
  // Has to be registered before signing in, as init scripts don't reach documents that are already
  // loaded.
  await page.addInitScript(keepNotifications);
  await signIn(page, member(name).nsec);
  return page;
}

/** Test browsers treat every tab as the one in front. */
function hide(): void {
  // Runs in the page and covers the browser's own getter for this one document, so a reload undoes
  // it. No `visibilitychange` event is fired: code notices only when it next reads the value. A
  // second call in the same document would throw, since the property can't be redefined.
  Object.defineProperty(document, 'hidden', { get: () => true });
  document.hasFocus = () => false;
}

/**
 * One string per notification, such as "Ostrel / #antennas: Bob Lindqvist: The mast is up", so
 * that tests can sort and compare plain lists.
 */
const notificationsOf = async (page: Page) => (await shownOn(page)).map(({ body, title }) => `${title}: ${body}`);

/**
 * Sends one message, and therefore publishes one wrap. Without an author, the default of
 * `writeMessages` applies, which the expected texts below show as Bob Lindqvist.
 */
async function write(channel: string, text: string, tags: string[][] = [], author?: MemberName): Promise<void> {
  const [wrap] = await writeMessages(channel, [{ text, tags, ms: Date.now() }], author);
  publish(wrap!);
}
const naming = (name: MemberName): string[][] => [['p', memberNamed(name).pubkey]];
/**
 * Only the start of the link's name is compared, so more text may follow the channel's name. The
 * name goes into the pattern unescaped and must not contain special characters.
 */
const channelRow = (page: Page, name: string) => page.getByRole('link', { name: new RegExp(`^${name}`) });

test('a mention, a reply and a direct message notify once, and link to the message', async () => {
  const alice = await arrive('alice');
  // The order of the names decides the roles: Bob sends the direct message, Alice receives it.
  const [from, to] = (['bob', 'alice'] as const).map((name) => new Person([], memberNamed(name).secretKey));
  await write('antennas', `nostr:${safeNpubEncode(to!.pubkey)} which cable?`, naming('alice'));
  // The `q` tag is what makes this a reply. Its id has the right length, but no message written
  // here has it, so the notification has to do without the quoted message.
  await write('build-logs', 'It holds', [['q', 'a'.repeat(64)], ...naming('alice')]);
  publish(await from!.dm(to!, from!.rumor([to!], { content: 'Coffee?' })));

  // Sorted, because the three can arrive in any order. Comparing the complete list also proves
  // "once": every event went to each relay, and a repeated one would add an entry.
  await expect
    .poll(async () => (await notificationsOf(alice)).toSorted(), PATIENT)
    .toEqual([
      'Bob Lindqvist: Coffee?',
      'Ostrel / #antennas: Bob Lindqvist: @you @Alice which cable?',
      'Ostrel / #build-logs: Bob Lindqvist: @you It holds',
    ]);
  const { path } = (await shownOn(alice)).find(({ title }) => title.includes('antennas'))!;
  // Loads the address that the notification carries, as a click on it should lead to the same
  // message.
  await alice.goto(inject('network').app + path);
  await alice.getByRole('article').filter({ hasText: 'which cable?' }).last().waitFor();
  // Opening the message takes away its own notification, so three become two.
  await expect.poll(() => notificationsOf(alice)).toHaveLength(2);
});

test('two tabs in the background notify of each message once, with the earlier ones of its room', async () => {
  const first = await arrive('lin');
  // Shares the context of the first tab and thus its storage, so it needs no sign-in of its own.
  // The init script was added to a page, not to the context, and has to be added again.
  const second = await first.context().newPage();
  await second.addInitScript(keepNotifications);
  await second.goto(mainChat());
  const tabs = [first, second];
  // Only after both tabs have loaded, since `hide` changes the current document.
  await Promise.all(tabs.map((tab) => tab.evaluate(hide)));
  // This mention goes to a channel of its own. It shows when both tabs are ready, without mixing
  // with the texts counted below.
  await write('pass-times', 'Awake?', naming('lin'));
  // Appears once the tab is able to notify.
  const badges = tabs.map((tab) => tab.locator('#ostrel-favicon-badge'));
  await Promise.all(badges.map((badge) => badge.waitFor({ state: 'attached', ...PATIENT })));

  const texts = ['one', 'two', 'three', 'four', 'five'];
  // The two channels are written to in parallel, but each round is awaited, which keeps "one" to
  // "five" in order within a channel.
  for (const text of texts) await Promise.all([write('antennas', text), write('build-logs', text)]);
  // The notification that remains for a room holds all five lines, not just the newest.
  const lines = texts.map((text) => `Bob Lindqvist: ${text}`).join('\n');
  await expect
    .poll(async () => (await notificationsOf(first)).toSorted(), PATIENT)
    .toEqual([
      `Ostrel / #antennas: ${lines}`,
      `Ostrel / #build-logs: ${lines}`,
      'Ostrel / #pass-times: Bob Lindqvist: @you Awake?',
    ]);
  // Counts every notification ever shown, including replaced ones. One for "Awake?" and five for
  // each of two channels make 11 over both tabs together. If each tab notified by itself, the sum
  // would be 22.
  const counts = await Promise.all(tabs.map(countShownBy));
  expect(counts.reduce((sum, count) => sum + count)).toBe(1 + 2 * texts.length);
});

test('a muted channel, a blocked user and the open channel cause no notifications', async () => {
  const { secretKey } = memberNamed('greta');
  // Nostr events carry their time in seconds, not milliseconds.
  const now = Math.floor(Date.now() / 1000);
  const blocked = { kind: 10_000, content: '', tags: naming('ines'), created_at: now };
  // Published before Greta arrives, so that the block is already on the relays when her device
  // first loads.
  publish(await new SecretKeySigner(secretKey).signEvent(blocked));
  const greta = await arrive('greta');
  await channelRow(greta, 'antennas').click({ button: 'right' });
  await greta.getByRole('menuitem', { name: 'Mute channel' }).click();

  // These three name Greta, so they would notify if the channel weren't muted, the author blocked
  // or the chat open, in this order.
  await write('antennas', 'Greta?', naming('greta'));
  await write('build-logs', 'Greta?', naming('greta'), 'ines');
  await write('chat', 'Greta?', naming('greta'));
  // Sent last and without a mention. Its notification shows that notifying works, so the silence
  // about the three before it isn't just a delay.
  await write('pass-times', 'At nine');
  await expect.poll(() => notificationsOf(greta), PATIENT).toEqual(['Ostrel / #pass-times: Bob Lindqvist: At nine']);
});

test('a notification closes once its message has been read on another device', async () => {
  // Without any synced settings, the account doesn't sync its read marks either.
  const { metadata } = deriveSettingsKeyring(settingsRootOf('tomas')).settings;
  // Has to be on the relays before either device signs in.
  publish(await signSettingsDoc(metadata, {}, Math.floor(Date.now() / 1000), []));
  const [desk, laptop] = await Promise.all([arrive('tomas'), arrive('tomas')]);
  await write('antennas', 'The mast is up');
  // The notification must exist before the laptop opens the channel. Otherwise the empty list
  // expected below could be one that was never filled.
  await expect.poll(() => notificationsOf(desk!), PATIENT).toHaveLength(1);
  await channelRow(laptop!, 'antennas').click();
  await expect.poll(() => notificationsOf(desk!), PATIENT).toEqual([]);
});

test('the notifications page lists mentions that the user missed', async () => {
  // The time makes the text unique, so the filters below match only this message.
  const question = `is this yours of ${Date.now()}?`;
  // Written before Yuki signs in, which is what makes it a missed mention.
  await write('weather-pictures', `nostr:${safeNpubEncode(memberNamed('yuki').pubkey)} ${question}`, naming('yuki'));
  const page = await (await network.openDevice(browser, { reducedMotion: 'reduce' })).newPage();
  await signIn(page, member('yuki').nsec);
  await page.getByRole('link', { name: 'Notifications' }).first().click();
  const row = page.getByRole('listitem').filter({ hasText: `@Yuki Mori ${question}` });
  await row.filter({ hasText: 'Ostrel · #weather-pictures' }).waitFor(PATIENT);
  expect(await pageFaults(page)).toEqual([]);
  // Opening the message from its row also marks it as read. That is why the "Unread" filter has
  // nothing left after going back.
  await row.getByRole('button').click();
  await page.getByRole('article').filter({ hasText: question }).waitFor();
  await page.goBack();
  await page.getByRole('button', { name: 'Unread', exact: true }).click();
  await page.getByText("You're all caught up.").waitFor();
});
