// A community moves to other relays with all its data.
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { startTestRelay, type TestRelay } from '../../network/relay.ts';
import { LAST_WORDS, PRIVATE_CHANNEL } from '../../network/seed-conversation.ts';
import { ban } from '../support/callers.ts';
import { openBrowser } from '../support/open-browser.ts';
import { changeSettings, openDeviceOn, startOwnRelays } from '../support/own-relays.ts';
import { mainChat, member, signIn } from '../support/steps.ts';

/**
 * Kind 1059 is the gift wrap of Nostr. The test treats the author key of such a wrap as the mark
 * of the stream it belongs to.
 */
const WRAP_KIND = 1059;
const INVITE_KIND = 33_301;
const COMMUNITY_LIST_KIND = 33_302;

let browser: Browser;
let own: Awaited<ReturnType<typeof startOwnRelays>>;
let next: TestRelay;
/**
 * Filled by `open` and emptied before each test, so that the clean-up closes the devices of the
 * test that has just run.
 */
let devices: BrowserContext[];

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  devices = [];
  own = await startOwnRelays();
  next = await startTestRelay();
});
// The devices close first, so no open page is still using the relays when these shut down.
afterEach(async () => {
  await Promise.all(devices.map((device) => device.close()));
  await Promise.all([own.close(), next.close()]);
});

/**
 * Whichever relay is asked, `relays` names the old ones and the new one together. `next` and `own`
 * are read at the time of the call, so this works only after they have been started for the test.
 */
const settings = (asked: TestRelay) => ({
  relays: [...own.relays, next].map(({ url }) => url),
  asked: [asked.url],
  media: [own.media.url] as const,
  inviteUrl: own.inviteUrl,
});

/** `asked` is the program's default relay, which stores the accounts' own lists. */
async function open(key: string, asked = own.relays[0]): Promise<Page> {
  const device = await openDeviceOn(browser, settings(asked));
  // Noted before the sign-in, so the device is closed even if signing in fails.
  devices.push(device);
  const page = await device.newPage();
  await signIn(page, key);
  return page;
}

const pageOf = (place: string): string => `${inject('network').app}/c/${inject('network').communityId}/${place}`;
/**
 * Reads what the relay holds at this moment. Call it again after a move instead of keeping the
 * result.
 */
const wrapsOn = (relay: TestRelay) => relay.events.filter(({ kind }) => kind === WRAP_KIND);

test('after the owner moves a community to a new relay, users can join with all old relays shut down', async () => {
  const [first, dead] = own.relays;
  // Greta signs in before the move, so she stands for the users who have to follow the community
  // to the new relay.
  const [owner, greta] = [await open(member('owner').nsec), await open(member('greta').nsec)];
  await owner.getByText(LAST_WORDS).first().waitFor();
  // With this relay silent, the audit has to finish and report the gap, and the move has to manage
  // with the other old relay. It stays down until the move is done.
  dead.script({ down: true });
  await owner.goto(pageOf('history'));
  await owner.getByRole('button', { name: 'Run audit' }).click();
  await owner.getByText("Some relays didn't respond").waitFor();
  await owner.getByRole('button', { name: 'Run again' }).waitFor();
  await owner.getByRole('button', { name: 'Download HTML' }).waitFor();

  await owner.goto(pageOf('settings'));
  await owner.getByRole('button', { name: 'Network' }).click();
  await owner.getByRole('button', { name: 'Edit relays' }).click();
  // The new relay is entered before the old ones are removed, so the edited list doesn't become
  // empty on the way.
  await owner.getByRole('textbox', { name: 'Add relay' }).fill(next.url);
  await owner.keyboard.press('Enter');
  for (const { url } of own.relays) await owner.getByRole('button', { name: `Remove ${url}` }).click();
  // Runs twice on the same edited list: the first attempt ends with a message, and the second only
  // has to press the buttons again.
  const move = async () => {
    await owner.getByRole('button', { name: 'Save relays' }).click();
    await owner.getByRole('alertdialog').getByRole('button', { name: 'Continue' }).click();
  };
  next.script({ login: 'streams' });
  await move();
  await owner.getByText("Only staff can see this community's channels").waitFor();
  next.script();
  await move();
  await owner.getByText('Relays updated').first().waitFor();
  // Events of other communities aren't copied.
  const streams = new Set(wrapsOn(next).map(({ pubkey }) => pubkey));
  // Example: the old relay has wraps a and b from key K and c from key L, and the new one has only
  // a. Then K is a known stream, b is reported as left behind, and c is ignored because nothing
  // from L was copied.
  const moved = new Set(wrapsOn(next).map(({ id }) => id));
  expect(wrapsOn(first).filter(({ id, pubkey }) => streams.has(pubkey) && !moved.has(id))).toEqual([]);

  // Then the site's settings name the new relay, and the accounts of users who open the site move along.
  await expect.poll(async () => owner.getByText('Save relays').count()).toBe(0);
  // Both old relays answer again while the accounts move, since their own lists were stored there.
  dead.script();
  for (const page of [owner, greta]) {
    await changeSettings(page.context(), settings(next));
    await page.goto(mainChat());
  }
  // An author appears once per event. The check below asks that both accounts are among the
  // authors, so repeats and other authors do no harm.
  const authorsOf = (wanted: number) => next.events.flatMap(({ kind, pubkey }) => (kind === wanted ? [pubkey] : []));
  const accounts = ['owner', 'greta'].map((name) => member(name).pubkey);
  // Kind 0 is the user's profile. Both kinds must have arrived before the old relays go down,
  // because nothing could be copied from them afterwards.
  for (const kind of [0, COMMUNITY_LIST_KIND]) {
    await expect.poll(() => authorsOf(kind), { timeout: 60_000 }).toEqual(expect.arrayContaining(accounts));
  }
  for (const relay of own.relays) relay.script({ down: true });

  // A new browser context with nothing stored: the messages it shows have to come from the new
  // relay.
  const newDevice = await open(member('owner').nsec, next);
  await newDevice.getByText(LAST_WORDS).first().waitFor();
  await newDevice.getByRole('link', { name: PRIVATE_CHANNEL.name }).first().click();
  await newDevice.getByText(PRIVATE_CHANNEL.lines[1]!.text).first().waitFor();
  // A newcomer only has the site's link, which names the old relays. The owner's device renews what it leads to.
  await expect.poll(() => authorsOf(INVITE_KIND), { timeout: 60_000 }).not.toEqual([]);
  // A random key makes an account that no relay has seen before.
  const newcomer = await open(nsecEncode(generateSecretKey()), next);
  await newcomer.getByText('Greta Holm').first().waitFor();
  await ban(newDevice, 'Greta Holm');
});
