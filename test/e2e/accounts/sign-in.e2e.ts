// Signing in and out: every way to sign in that a browser offers, several accounts, and what remains after logging out.
import { decode } from 'nostr-tools/nip19';
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, test } from 'vitest';
import { startRemoteSigner, type RemoteSigner } from '../../network/remote-signer.ts';
import { openBrowser } from '../support/open-browser.ts';
import { everythingStored } from '../support/everything-stored.ts';
import { chooseFromAccountMenu, enterKey, mainChat, member, openLogin, signIn } from '../support/steps.ts';

/**
 * One browser serves all tests here, while the context, the page and the signer are replaced for
 * each test. The helpers below read these variables when called, so they work only inside a
 * running test.
 */
let browser: Browser;
let context: BrowserContext;
let page: Page;
let signer: RemoteSigner | undefined;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  // A new context starts with empty storage, so no test inherits the login of the one before.
  context = await browser.newContext({ reducedMotion: 'reduce', serviceWorkers: 'block' });
  page = await context.newPage();
});
afterEach(async () => {
  await signer?.close();
  // Only the remote signer tests set this. Clearing it keeps the cleanup of a later test from
  // closing the same signer again.
  signer = undefined;
  await context.close();
});

const landing = () => page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).waitFor();
/**
 * The account's name may also label other buttons, such as those beside messages. The one that
 * opens a menu is the account button.
 */
const accountButton = (name: string) =>
  page.getByRole('button', { name, exact: true }).and(page.locator('[aria-haspopup=menu]'));

test('after a logout, no data of the account is left on the device', async () => {
  const alice = member('alice');
  await signIn(page, alice.nsec);
  await accountButton('Alice').waitFor();
  // Puts the public key into session storage and into the media cache, so that the logout has
  // something to remove in both places.
  await page.evaluate(async (pubkey) => {
    sessionStorage.setItem('draft', pubkey);
    await (await caches.open('ostrel-media-v1')).put(`/face-of-${pubkey}`, new Response('face'));
  }, alice.pubkey);
  // Shows that `everythingStored` does find the key while the account is logged in. Without this,
  // the check after the logout could pass by looking in the wrong place.
  expect(await everythingStored(page)).toContain(alice.pubkey);
  // Other tabs are logged out too.
  const otherTab = await context.newPage();
  await otherTab.goto(mainChat());

  await chooseFromAccountMenu(page, 'Alice', 'Log out');
  await landing();
  await otherTab.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).waitFor();
  const left = await everythingStored(page);
  expect(left).not.toContain(alice.pubkey);
  expect(left).not.toContain('nsec');
  // The logout must also survive a reload, so no remaining state may bring the session back.
  await page.reload();
  await landing();
});

test('a second account can be added, and logging out one account switches to the other', async () => {
  await signIn(page, member('alice').nsec);
  await chooseFromAccountMenu(page, 'Alice', 'Add another account');
  await enterKey(page, member('bob').nsec);
  // Adding Bob made his the active account. Switching back to Alice before her logout means that
  // the app itself has to choose Bob afterwards.
  await chooseFromAccountMenu(page, 'Bob Lindqvist', 'Alice');
  await chooseFromAccountMenu(page, 'Alice', 'Log out');
  await accountButton('Bob Lindqvist').waitFor();
  expect(page.url()).toBe(mainChat());
});

// The first item of each pair completes the test's title, the second performs the meeting. These
// functions use `page` only when called, by which time `beforeEach` has set it.
test.each<[string, (remote: RemoteSigner) => Promise<void>]>([
  ['the signer’s own link', (remote) => signIn(page, remote.link)],
  [
    'the link on the screen',
    async (remote) => {
      // Here the app offers the link and the signer accepts it; in the other case the signer's
      // link is entered in the app.
      await openLogin(page);
      await page.getByRole('button', { name: 'More login options' }).click();
      await page.getByRole('menuitem', { name: 'Connect remote signer' }).click();
      await page.getByRole('img', { name: 'QR code' }).waitFor();
      await remote.accept(await page.getByLabel('Signer connect link').inputValue());
    },
  ],
])('a remote signer logs in a member by %s', async (_, meet) => {
  // The signer needs the raw bytes of the secret key, which decoding the `nsec` text yields.
  const key = decode(member('ines').nsec).data as Uint8Array;
  signer = startRemoteSigner(inject('network').relays, key);
  await meet(signer);
  await accountButton('Inês Duarte').waitFor();
  expect(page.url()).toBe(mainChat());
});
