// Moving an account to other relays and back in the settings. Its data must be complete on another device each time.
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { signCommunityListFragments } from '#src/community/sync/list/publish-fragments.ts';
import { RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openBrowser } from '../support/open-browser.ts';
import { startOwnRelays } from '../support/own-relays.ts';
import { publishSettings } from '../support/published-settings.ts';
import { chooseFromAccountMenu, enterKey, member, pageFaults, signIn } from '../support/steps.ts';

let browser: Browser;
let network: Awaited<ReturnType<typeof startOwnRelays>>;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  // Each test gets its own relays, because the tests clear them and take them down.
  network = await startOwnRelays();
});
afterEach(() => network.close());

async function arrive(name: string): Promise<Page> {
  const device: BrowserContext = await network.openDevice(browser, { reducedMotion: 'reduce' });
  const page = await device.newPage();
  await signIn(page, member(name).nsec);
  // The message field shows that the community has loaded, so tests don't act on a half-opened
  // page.
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  return page;
}
const openSettings = (page: Page, target: string) => page.goto(`${inject('network').app}/settings#${target}`);

async function openPublishedList(page: Page): Promise<void> {
  await openSettings(page, 'relays');
  await page.getByRole('button', { name: /^Home/ }).click();
  await page.getByRole('button', { name: /^Published relay list/ }).click();
}

/**
 * Waits for the text that reports the outcome, so the next step can't overtake the work that the
 * button starts.
 */
async function press(page: Page, name: string, outcome: string): Promise<void> {
  await page.getByRole('button', { name, exact: true }).click();
  await page.getByText(outcome, { exact: true }).first().waitFor();
}

/**
 * The relay addresses in Farid's published list as one relay holds it, or `undefined` if it has
 * none. Tests poll this, because saving in the app and arriving at the relay are separate moments.
 */
const publishedOn = (at: 0 | 1) => {
  const { pubkey } = memberNamed('farid');
  const list = network.relays[at].events.find((event) => event.kind === RELAY_LIST_KIND && event.pubkey === pubkey);
  return list?.tags.map(([, url]) => url);
};

test('an account leaves a relay, returns to it, and has its settings on a new device', async () => {
  const [first, second] = network.relays;
  const page = await arrive('farid');
  await openPublishedList(page);
  // The page can show more than one such button, and the last one belongs to the published list.
  const published = page.getByRole('button', { name: `Remove ${second.url}` }).last();
  await published.click();
  expect(await pageFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Save' }).click();
  // The relay that was removed must get the new list too, or others who ask it would still find
  // the old one.
  await expect.poll(() => [publishedOn(0), publishedOn(1)]).toEqual([[first.url], [first.url]]);

  await openSettings(page, 'muted-words');
  await page.getByRole('textbox', { name: 'Add muted word' }).fill('crane');
  await page.keyboard.press('Enter');
  await openSettings(page, 'sync');
  await press(page, 'Start sync', 'Setup synchronized');

  // The second relay loses everything, so whatever it has later must have been sent to it after
  // its return.
  second.clear();
  await openPublishedList(page);
  await page.getByRole('textbox', { name: 'Add relay' }).last().fill(second.url);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => publishedOn(1)).toEqual([first.url, second.url]);

  // With the first relay down, the new device can only get its data from the second one. The muted
  // word was saved while the second relay wasn't in the list, so finding it proves that the data
  // was copied there.
  first.script({ down: true });
  const other = await (await network.openDevice(browser)).newPage();
  await signIn(other, member('farid').nsec);
  await openSettings(other, 'sync');
  await press(other, 'Pull latest', 'Setup refreshed');
  await openSettings(other, 'muted-words');
  await other.getByText('crane').waitFor();
  await openSettings(other, 'sync');
  // One of the two relays doesn't answer, so the app must report a partial result. Once the first
  // relay is back, the same button has to report a full one.
  await press(other, 'Sync now', 'Setup partially synchronized');
  first.script();
  await press(other, 'Sync now', 'Setup synchronized');
});

test('a second account on a device loads its data from relays that only its own relay list names', async () => {
  const [asked, own] = network.relays;
  const farid = memberNamed('farid');
  const createdAt = Math.floor(Date.now() / 1_000) - 60;
  const relayList = farid.sign({ kind: RELAY_LIST_KIND, content: '', tags: [['r', own.url]], created_at: createdAt });
  // Removes Farid's events from the relay that the app asks, and keeps those of the others, so
  // that Alice can still sign in. Of Farid's data, it then holds only the relay list.
  const ofOthers = asked.events.filter((event) => event.pubkey !== farid.pubkey);
  asked.clear();
  asked.add(...ofOthers, relayList);
  await publishSettings([own], 'farid', { theme: 'light' });
  const user = { method: 'nsec', pubkey: farid.pubkey, signer: new SecretKeySigner(farid.secretKey) } as const;
  // Records that Farid has left the community. The other relay alone holds this, so the app can
  // know it only after following the relay list.
  const hasLeft = { community_id: inject('network').communityId, removed_at: Date.now() };
  own.add(...(await signCommunityListFragments(user, { entries: [], tombstones: [hasLeft] })));

  // The device is told only about `asked`.
  const page = await (await network.openDevice(browser, {}, [asked])).newPage();
  await signIn(page, member('alice').nsec);
  await chooseFromAccountMenu(page, 'Alice', 'Add another account');
  await enterKey(page, member('farid').nsec);
  // This invitation appears because the app has found that Farid left the community. The light
  // theme checked next comes from the settings on the same relay.
  await page.getByText('Join OSTREL with your current account.').waitFor();
  await expect.poll(() => page.evaluate(() => document.documentElement.classList.contains('dark'))).toBe(false);
  await openSettings(page, 'relays');
  // The tag in the relay list has no marker, which means that the relay is used for both reading
  // and writing.
  await page.getByRole('combobox').filter({ hasText: 'Both' }).waitFor();
});
