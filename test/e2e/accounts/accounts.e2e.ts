// All ways to sign in, with working and faulty signers, in one and two tabs, on one and two devices.
import { bytesToHex } from '@noble/hashes/utils.js';
import { generateSecretKey } from 'nostr-tools/pure';
import type { BrowserContext, Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { startRemoteSigner, type RemoteSigner, type SignerScript } from '../../network/remote-signer.ts';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { fixedBytes, memberNamed, type MemberName, settingsRootOf } from '../../network/seed-members.ts';
import { everythingStored } from '../support/everything-stored.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { installExtension, installSignerApp } from '../support/page-signers.ts';
import { publishSettings } from '../support/published-settings.ts';
import { chooseFromAccountMenu, enterKey, mainChat, member, openLogin, signIn } from '../support/steps.ts';

/**
 * Runs signing in, switching and logging out in real browser contexts against the relays opened
 * here. Two pages of one context share their storage and act as tabs, while two contexts act as
 * separate devices. Pages come from `arrive` or `openDevice` and remote signers from `openSigner`;
 * what these open is noted in two module-level lists, which the `afterEach` hook empties. The
 * network is shared by the tests and reset between them, so they must run one after another. Many
 * checks look at a second page, because text that shows up there must have left the first.
 */
const { browser, network } = await openOwnRelays();
const devices: BrowserContext[] = [];
const signers: RemoteSigner[] = [];

// Runs after failed tests too. `splice(0)` hands over the items and empties the list in one step,
// so nothing is closed twice. Devices go first, then the signers that their pages talk to, and the
// network is reset only when nobody uses it any more.
afterEach(async () => {
  await Promise.all(devices.splice(0).map((device) => device.close()));
  await Promise.all(signers.splice(0).map((signer) => signer.close()));
  network.reset();
});

/**
 * Contexts must be opened through here rather than through `network`, or the cleanup would not
 * know of them.
 */
async function openDevice(): Promise<BrowserContext> {
  const device = await network.openDevice(browser);
  devices.push(device);
  return device;
}
/**
 * The signer gets the addresses of all relays of the network. It starts as a working signer, and
 * tests make it misbehave later through `script`.
 */
const openSigner = (secretKey: Uint8Array): RemoteSigner => {
  const signer = startRemoteSigner(
    network.relays.map(({ url }) => url),
    secretKey,
  );
  signers.push(signer);
  return signer;
};
/** Signs in on a new device and waits for the chat. `key` may also be the link of a remote signer. */
async function arrive(key: string): Promise<Page> {
  // Two calls with the same key give two devices of one account. For a second tab, open a page in
  // `page.context()` instead.
  const page = await (await openDevice()).newPage();
  await signIn(page, key);
  await seesChat(page);
  return page;
}

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
/**
 * `hasText` also matches parts of a text, and `first()` picks one of several hits. Tests therefore
 * need texts that occur nowhere else in the conversation.
 */
const message = (page: Page, text: string) => conversation(page).getByRole('article').filter({ hasText: text }).first();
/**
 * The seeded conversation is on the relays, not in the page, so its last text proves that messages
 * have been loaded and not just that the layout is there.
 */
const seesChat = (page: Page) => message(page, LAST_WORDS).waitFor();
/**
 * A member's name is also a button beside their messages. The menu attribute narrows the match to
 * the button of the account menu.
 */
const accountButton = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).and(page.locator('[aria-haspopup=menu]'));
async function write(page: Page, text: string): Promise<void> {
  const composer = page.getByRole('textbox', { name: 'Message #Chat' });
  await composer.fill(text);
  await composer.press('Enter');
}

interface Arrival {
  readonly page: Page;
  /** The texts that the signer was asked to decrypt. */
  readonly decrypted: () => readonly string[];
}

test.each<[string, (secretKey: Uint8Array) => Promise<Arrival>]>([
  [
    'a browser extension',
    async (secretKey) => {
      const device = await openDevice();
      // The signer is installed on the context before a page exists, so it is already there when
      // the program loads.
      const { decrypted } = await installExtension(device, secretKey);
      const page = await device.newPage();
      await openLogin(page);
      await page.getByRole('button', { name: 'Log in with Extension' }).click();
      return { page, decrypted: () => decrypted };
    },
  ],
  [
    'the signer app of an Android phone',
    async (secretKey) => {
      const device = await openDevice();
      const { decrypted } = await installSignerApp(device, secretKey);
      const page = await device.newPage();
      await openLogin(page);
      await page.getByRole('button', { name: 'Log in with Signet' }).click();
      return { page, decrypted: () => decrypted };
    },
  ],
  [
    'a remote signer',
    async (secretKey) => {
      const signer = openSigner(secretKey);
      const page = await (await openDevice()).newPage();
      await openLogin(page);
      await enterKey(page, signer.link);
      // Evaluated at each call, so the check sees the requests that arrived up to that moment.
      const ofMethod = () => signer.requests.filter(({ method }) => method === 'nip44_decrypt');
      // The map keeps one entry per request id, so a request that arrives repeatedly counts once,
      // while the same text under two ids still counts twice. Requests a, a and b, all for text x,
      // become [x, x], which fails the check. The second parameter of the method is the encrypted
      // text.
      return { page, decrypted: () => [...new Map(ofMethod().map(({ id, params }) => [id, params[1]!])).values()] };
    },
  ],
])('a new user logs in with %s and writes, and no text is decrypted twice', async (name, logIn) => {
  const alice = await arrive(member('alice').nsec);
  // A fresh random key has no profile and no history on the relays, which makes this a new user.
  // Alice watches from her own device.
  const { page, decrypted } = await logIn(generateSecretKey());
  await page.waitForURL(mainChat());
  await seesChat(page);
  await write(page, `Hello by ${name}`);
  await message(alice, `Hello by ${name}`).waitFor();
  // The list of decrypted texts goes on across the reload. A text that is decrypted once before
  // and once after it appears twice, so the page has to keep what it has already read.
  await page.reload();
  await seesChat(page);
  await write(page, `Back by ${name}`);
  await message(alice, `Back by ${name}`).waitFor();
  // Without this line, an empty list would pass the next check although nothing had been
  // decrypted.
  expect(decrypted().length).toBeGreaterThan(0);
  // The set drops repeats but keeps the order: [x, y, x] would be compared with [x, y] and fail.
  expect(decrypted()).toEqual([...new Set(decrypted())]);
});

// Each row holds the title, the fault, the reason that the page must show, and the member's key
// name and display name. In the first row the reason is the signer's own words; in the other two
// the program has to notice the fault by comparing the answer with its request.
test.each<[string, SignerScript, string, MemberName, string]>([
  ['refuses', { refuse: 'Not before breakfast' }, 'Not before breakfast', 'ines', 'Inês Duarte'],
  [
    'signs as another account',
    { otherAccount: fixedBytes('bob') },
    'Your signer answered for another account',
    'yuki',
    'Yuki Mori',
  ],
  ['signs another text', { rewrite: 'I resign' }, 'Your signer signed something else', 'sven', 'Sven Aas'],
])('if a signer %s, the message shows the reason and can be sent again', async (_, script, reason, name, author) => {
  const signer = openSigner(memberNamed(name).secretKey);
  const [writer, alice] = await Promise.all([arrive(signer.link), arrive(member('alice').nsec)]);
  // The fault starts only after the sign-in, which itself needs a signer that works.
  signer.script(script);
  await write(writer, `It was me, ${name}`);
  await writer.getByText(reason).waitFor();
  const unsent = message(writer, `It was me, ${name}`);
  await unsent.getByText('Failed to send.').waitFor();
  // A call without a script ends the fault, so the retry below can succeed.
  signer.script();
  await unsent.getByRole('button', { name: 'Retry' }).click();
  // The author is checked along with the text, since a signature by another account would put the
  // message under another name.
  await message(alice, `It was me, ${name}`).getByText(author).waitFor();
  // `count` does not wait, but the line above already has. One hit means that the failed attempt
  // did not reach Alice as a second message.
  expect(await conversation(alice).getByText(`It was me, ${name}`).count()).toBe(1);
});

test('a message that waits for a silent signer can be discarded', async () => {
  const signer = openSigner(memberNamed('ines').secretKey);
  const ines = await arrive(signer.link);
  // A silent signer neither signs nor refuses, so the message has no error to show and stays
  // pending until the user acts.
  signer.script({ silent: true });
  await write(ines, 'Anybody awake?');
  await ines.getByText('Approve community activity').waitFor();
  await ines.getByRole('button', { name: 'Skip' }).click();
  await message(ines, 'Anybody awake?').getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => message(ines, 'Anybody awake?').count()).toBe(0);
});

test('when an account is added, switched or logged out in one tab, the other tab follows', async () => {
  const first = await arrive(member('alice').nsec);
  // The second tab belongs to the same context and finds the account in the shared storage, so it
  // opens the chat without signing in.
  const second = await first.context().newPage();
  await second.goto(mainChat());
  // Checks the chat as well as the account button, because a tab could show the new name and still
  // have lost its messages.
  const bothAre = async (name: string) => {
    for (const tab of [first, second]) {
      await accountButton(tab, name).waitFor();
      await seesChat(tab);
    }
  };
  await bothAre('Alice');
  await chooseFromAccountMenu(first, 'Alice', 'Add another account');
  await enterKey(first, member('bob').nsec);
  await bothAre('Bob Lindqvist');
  await chooseFromAccountMenu(second, 'Bob Lindqvist', 'Alice');
  await bothAre('Alice');
  // The switch was made in the second tab. Writing in the first one shows that it also signs as
  // Alice now, and does not merely display her name.
  await write(first, 'From the tab that did not choose');
  await message(second, 'From the tab that did not choose').getByText('Alice').waitFor();

  const { pubkey } = memberNamed('sven');
  await first.goto(`${new URL(mainChat()).origin}/dm/${safeNpubEncode(pubkey)}`);
  await first.getByRole('textbox', { name: /^Message / }).fill('Only for Sven');
  await first.keyboard.press('Enter');
  await message(first, 'Only for Sven').waitFor();
  // The text has to be in the storage before the logout. Otherwise its absence afterwards would
  // prove nothing.
  await expect.poll(() => everythingStored(first)).toContain('Only for Sven');
  await first.goto(mainChat());
  await chooseFromAccountMenu(first, 'Alice', 'Log out');
  // Bob is still signed in on this device, so logging Alice out leads to his account in both tabs
  // and not to the login page.
  await bothAre('Bob Lindqvist');
  expect(await everythingStored(first)).not.toContain('Only for Sven');
  await write(second, 'From the tab that did not log out');
  await message(first, 'From the tab that did not log out').getByText('Bob Lindqvist').waitFor();
  expect([first.url(), second.url()]).toEqual([mainChat(), mainChat()]);
});

test('settings and read positions are synced to the account’s other devices', async () => {
  await publishSettings(network.relays, 'mateo', { theme: 'light' });
  // The name appears twice on purpose: each call of `arrive` opens its own context, so Mateo has
  // two devices. Sven is the one who writes to them.
  const [desk, phone, sven] = await Promise.all(['mateo', 'mateo', 'sven'].map((name) => arrive(member(name).nsec)));
  const isDark = (page: Page) => page.evaluate(() => document.documentElement.classList.contains('dark'));
  // Polled, since the published settings may reach a device later than the messages do.
  for (const page of [desk!, phone!]) await expect.poll(() => isDark(page)).toBe(false);

  await sven!.getByRole('link', { name: /^build-logs/ }).click();
  await sven!.getByRole('textbox', { name: 'Message #build-logs' }).fill('The ladder is back.');
  await sven!.keyboard.press('Enter');
  const unread = (page: Page) => page.getByRole('link', { name: 'build-logs Unread messages' });
  // The phone must show the mark before the desk reads the message. Waiting for a link to be
  // detached succeeds at once if it was never there.
  await unread(phone!).waitFor();
  await unread(desk!).click();
  await message(desk!, 'The ladder is back.').waitFor();
  await unread(phone!).waitFor({ state: 'detached' });
});

test('no secret is stored on the device or logged in plain text', async () => {
  await publishSettings(network.relays, 'greta', { theme: 'light' });
  const device = await openDevice();
  // An init script runs before the scripts of each page that loads, so the flag is set from the
  // first load on.
  await device.addInitScript(() => localStorage.setItem('debugSync', '1'));
  const said: string[] = [];
  const page = await device.newPage();
  // Both listeners are attached before the first navigation, so output during startup is collected
  // too.
  page.on('console', (line) => said.push(line.text()));
  page.on('pageerror', ({ message: text, stack = '' }) => said.push(text, stack));

  const greta = member('greta');
  await openLogin(page);
  // Swaps the last character for another one of the same alphabet: q becomes p, and all others
  // become q. The result still looks like a key, but its checksum no longer fits.
  const damaged = greta.nsec.replace(/.$/, (last) => (last === 'q' ? 'p' : 'q'));
  await enterKey(page, damaged);
  await page.getByText('Failed to login with this key').waitFor();
  await enterKey(page, greta.nsec);
  await seesChat(page);
  await write(page, 'Nothing to hide');
  await message(page, 'Nothing to hide').hover();
  await message(page, 'Nothing to hide').getByRole('button', { name: 'React with 👍' }).click();
  await page.goto(network.inviteUrl);
  await page.getByRole('button', { name: 'Accept invite' }).click();
  await seesChat(page);
  const signer = openSigner(memberNamed('ines').secretKey);
  await chooseFromAccountMenu(page, 'Greta Holm', 'Add another account');
  await enterKey(page, signer.link);
  await chooseFromAccountMenu(page, 'Inês Duarte', 'Greta Holm');
  await seesChat(page);
  // Waits for this entry, so that the storage is not searched before it has been written.
  await expect.poll(() => everythingStored(page)).toContain('nip78root:');

  const found = `${await everythingStored(page)}\n${said.join('\n')}`;
  // A check of the search itself: the public key may be stored and must be found. An empty or
  // unreadable dump would fail here instead of passing as free of secrets.
  expect(found).toContain(greta.pubkey);
  // The labels are what a failed test prints, so it names the leak without repeating the secret.
  // The entry `nsec1` is just the prefix of secret keys in text form and thus covers keys that the
  // test does not know.
  const secrets = {
    'the secret key': bytesToHex(fixedBytes('greta')),
    'the secret key as text': greta.nsec,
    'a mistyped key': damaged,
    'a key of a remote signer’s session': 'nsec1',
    'the root of the settings': settingsRootOf('greta'),
    'the key of the community': bytesToHex(fixedBytes('root')),
    'the secret of the invite': network.inviteUrl.split('#')[1],
  };
  expect(Object.entries(secrets).flatMap(([name, secret]) => (found.includes(secret!) ? [name] : []))).toEqual([]);
});

test('a channel that was muted right before a logout is still muted after the next login', async () => {
  const page = await arrive(member('bob').nsec);
  const openMenu = () => page.getByRole('link', { name: /^build-logs/ }).click({ button: 'right' });
  await openMenu();
  await page.getByRole('menuitem', { name: 'Mute channel' }).click();
  const entrance = page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ });
  const warning = page.getByText('Those changes would be lost');
  // On a busy machine, relays may accept the changes so late that the program warns. The user then cancels and tries
  // again.
  for (let isOut = false; !isOut;) {
    await chooseFromAccountMenu(page, 'Bob Lindqvist', 'Log out');
    // Either outcome ends the wait, and the next line finds out which it was. With the warning,
    // `isOut` stays false, the dialog is cancelled and the loop starts over.
    await entrance.or(warning).first().waitFor();
    isOut = await entrance.isVisible();
    if (!isOut) await page.getByRole('button', { name: 'Cancel' }).click();
  }
  await entrance.click();
  await enterKey(page, member('bob').nsec);
  await seesChat(page);
  // The muted state may arrive after the chat is shown, so the menu is read repeatedly. The
  // pattern accepts both labels, and Escape closes the menu so that the next round can open it
  // again.
  await expect
    .poll(async () => {
      await openMenu();
      const item = await page.getByRole('menuitem', { name: /^(Mute|Unmute) channel$/ }).textContent();
      await page.keyboard.press('Escape');
      return item;
    })
    .toBe('Unmute channel');
});
