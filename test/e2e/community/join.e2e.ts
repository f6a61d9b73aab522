// Joining the community: by an invite link, and by the link that the deployment sets for new accounts.
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { openBrowser } from '../support/open-browser.ts';
import { startOwnRelays } from '../support/own-relays.ts';
import { enterKey, mainChat, member, openLogin, signIn } from '../support/steps.ts';

let browser: Browser;
let contexts: BrowserContext[];
/**
 * The first device of the running test, replaced before each one. `acceptInvite` works on whatever
 * page is in here at the time.
 */
let page: Page;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  contexts = [];
  page = await openDevice();
});
// Closes every device that the test has added to the list, even if the test failed halfway. A
// context created elsewhere has to be added by hand.
afterEach(() => Promise.all(contexts.map((context) => context.close())));

/**
 * Each device is a browser context with its own storage, so a login on one is unknown to the
 * others.
 */
async function openDevice(): Promise<Page> {
  const context = await browser.newContext({ reducedMotion: 'reduce', serviceWorkers: 'block' });
  contexts.push(context);
  return context.newPage();
}

/**
 * A key that no relay has seen yet, so the user starts without any membership.
 */
const newKey = () => nsecEncode(generateSecretKey());
const acceptInvite = () => page.getByRole('button', { name: 'Accept invite' }).click();
/** Waits for messages, which only members can read, and returns the page's URL. Other tests write there too. */
async function placeOfConversation(device: Page): Promise<string> {
  await device.getByRole('region', { name: 'Messages' }).getByRole('article').first().waitFor();
  return device.url();
}

test('a signed-out user sees the invite, signs in with a new key, and is a member on all devices', async () => {
  const key = newKey();
  await page.goto(inject('network').inviteUrl);
  await page.getByRole('heading', { name: 'Ostrel' }).waitFor();
  await page.getByRole('button', { name: 'Sign in to accept' }).click();
  await enterKey(page, key);
  // Signing in accepts the invite: the user isn't asked again.
  expect(await placeOfConversation(page)).toBe(mainChat());

  const otherDevice = await openDevice();
  await signIn(otherDevice, key);
  // The second device never opened the invite link, and only the key connects it with the first.
  expect(await placeOfConversation(otherDevice)).toBe(mainChat());
});

test('a member who opens the invite link is led to the main chat too', async () => {
  await signIn(page, member('alice').nsec);
  await page.goto(inject('network').inviteUrl);
  // Someone who is already signed in has to accept explicitly, unlike the user above, whose login
  // counts as the answer.
  await acceptInvite();
  expect(await placeOfConversation(page)).toBe(mainChat());
});

test('a new account joins without an invite link', async () => {
  await openLogin(page);
  await enterKey(page, newKey());
  expect(await placeOfConversation(page)).toBe(mainChat());
});

test('leaving a community applies to all devices, and the invite link lets the user join again', async () => {
  const key = newKey();
  const otherDevice = await openDevice();
  await signIn(page, key);
  await placeOfConversation(page);
  // The second device signs in only after the first shows the conversation, so the two don't try
  // to join at the same moment.
  await signIn(otherDevice, key);
  await placeOfConversation(otherDevice);

  await page.getByRole('button', { name: 'Community menu' }).click();
  await page.getByRole('button', { name: 'Leave community' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave' }).click();
  // Nothing was clicked on the other device. It has to learn of the leaving from the relays.
  for (const device of [page, otherDevice]) {
    await device.getByText('Join OSTREL with your current account.').waitFor();
  }
  await page.goto(inject('network').inviteUrl);
  await acceptInvite();
  expect(await placeOfConversation(page)).toBe(mainChat());
});

test('an invite whose relays are down can be opened once they are available again', async () => {
  let isCut = true;
  // Has to be set up before the page loads, since only sockets opened later are routed. `isCut` is
  // read for each new connection, so changing it affects the next attempt and not those already
  // closed.
  await page.routeWebSocket(/./, (socket) => void (isCut ? socket.close() : socket.connectToServer()));
  await page.goto(inject('network').inviteUrl);
  await page.getByText("The relays of this invite don't answer.").waitFor();
  isCut = false;
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByRole('button', { name: 'Sign in to accept' }).waitFor();
});

test('an invite with relays in the local network connects to them only after the user agrees', async () => {
  // The device uses relays of its own, from which the invite is removed below. The invite can then
  // be found only on the neighbours' relays.
  const home = await startOwnRelays({ isClosed: true });
  for (const relay of home.relays) {
    // The events to keep must be picked before `clear`, which would leave nothing to filter.
    const others = relay.events.filter(({ kind }) => kind !== INVITE_BUNDLE_KIND);
    relay.clear();
    relay.add(...others);
  }
  const neighbours = await startOwnRelays();
  const device = await home.openDevice(browser, { reducedMotion: 'reduce' });
  // This device wasn't made by `openDevice`, so it is added here to be closed after the test.
  contexts.push(device);
  page = await device.newPage();
  await signIn(page, member('alice').nsec);
  await page.goto(neighbours.inviteUrl);
  await page.getByRole('heading', { name: 'Invite not found yet' }).waitFor();
  // The search has ended without a result by now, and neither of the two relays has seen a
  // connection. Checked any earlier, this would prove nothing.
  expect(neighbours.relays.map(({ socketCount }) => socketCount)).toEqual([0, 0]);
  await page.getByRole('button', { name: 'Look there too' }).click();
  // The name can come only from the neighbours' relays, which shows that the connection was made
  // after the click.
  await page.getByRole('heading', { name: 'Ostrel' }).waitFor();
  await Promise.all([home.close(), neighbours.close()]);
});

// Each row has the words for the test's title, a function that damages the link, and part of the
// expected message. The secret is in the part after '#', so the first row cuts there. The second
// keeps the '#' but drops the last four characters.
test.each([
  ['without its secret', (url: string) => url.split('#', 1)[0]!, 'missing its secret'],
  ['that was truncated', (url: string) => url.slice(0, -4), 'malformed or from a newer client'],
])('an invite link %s shows what is wrong', async (_, change, text) => {
  await page.goto(change(inject('network').inviteUrl));
  // `textContent` waits for the alert to exist and then reads it once, so the message has to be
  // complete when it appears.
  expect(await page.getByRole('alert').textContent()).toContain(text);
  await page.getByRole('link', { name: 'Back to base' }).click();
  await page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).waitFor();
});
