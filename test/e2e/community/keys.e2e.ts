// After a permanent ban, the others go on reading, and the banned member's device can't decrypt anything new.
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { bundle } from '../../bench/browser-page.ts';
import { openBrowser } from '../support/open-browser.ts';
import type { KeysPage } from '../support/keys-page.ts';
import { startOwnRelays } from '../support/own-relays.ts';
import { member, signIn } from '../support/steps.ts';

/**
 * Requests below this path are answered from the bundle by the route in openDevice.
 */
const SCRIPTS = '/keys-for-tests';
/** Devices check for new keys once a minute. */
const WHOLE_MS = 300_000;

/**
 * Browser and scripts are made once and reused. The relays and the list of contexts are new for
 * each test, so keys and bans don't carry over.
 */
let browser: Browser;
let scripts: ReadonlyMap<string, string | Uint8Array>;
let own: Awaited<ReturnType<typeof startOwnRelays>>;
let contexts: BrowserContext[];

beforeAll(async () => {
  browser = await openBrowser();
  // The UI has no buttons for these actions.
  scripts = await bundle('test/e2e/support/keys-page.ts');
});
afterAll(() => browser.close());
beforeEach(async () => {
  contexts = [];
  own = await startOwnRelays();
});
afterEach(async () => {
  // Devices are closed before the relays they are connected to.
  await Promise.all(contexts.map((context) => context.close()));
  await own.close();
});

async function openDevice(name: string): Promise<Page> {
  // The page's content security policy could otherwise refuse the script that call adds.
  const context = await own.openDevice(browser, { bypassCSP: true });
  contexts.push(context);
  await context.route(`**${SCRIPTS}/**`, (route) => {
    // The prefix is cut off to get the key in the bundle: '/keys-for-tests/page.js' becomes
    // '/page.js'.
    const body = scripts.get(new URL(route.request().url()).pathname.slice(SCRIPTS.length));
    // Compared with undefined, so that an empty script would still be served and not answered with
    // 404.
    return body === undefined
      ? route.fulfill({ status: 404 })
      : route.fulfill({ contentType: 'text/javascript', body: Buffer.from(body) });
  });
  const page = await context.newPage();
  await signIn(page, member(name).nsec);
  // The message field shows that the device has signed in and opened a conversation.
  await textBox(page).waitFor();
  return page;
}

const textBox = (page: Page) => page.getByRole('textbox', { name: /Message/ });
async function write(page: Page, text: string): Promise<void> {
  await textBox(page).fill(text);
  await page.keyboard.press('Enter');
}

/** Calls a function of keys-page.ts on the device. */
async function call<Name extends keyof KeysPage>(page: Page, name: Name, argument = '') {
  // The script is added at the first call on a page, and again if a page load has removed its
  // globals.
  if (!(await page.evaluate(() => 'banForGood' in globalThis))) {
    await page.addScriptTag({ url: `${SCRIPTS}/page.js`, type: 'module' });
    await page.waitForFunction(() => 'banForGood' in globalThis);
  }
  const relays: readonly string[] = own.relays.map(({ url }) => url);
  // evaluate runs its function in the page, where variables of the test don't exist. Everything it
  // needs is passed as plain data.
  const given: readonly [string, readonly string[], string] = [name, relays, argument];
  const result = await page.evaluate(async ([called, urls, value]): Promise<unknown> => {
    return (globalThis as unknown as KeysPage)[called as keyof KeysPage](urls, value);
  }, given);
  return result as Awaited<ReturnType<KeysPage[Name]>>;
}

test(
  'a banned member can’t decrypt new messages; all other members can, also those who were offline',
  async () => {
    const [owner, yuki, greta] = [await openDevice('owner'), await openDevice('yuki'), await openDevice('greta')];
    await write(owner, 'Before the change');
    for (const page of [yuki, greta]) await page.getByText('Before the change').first().waitFor();
    // Has to be read before the ban, because the later checks compare with it.
    const oldRoot = await call(greta, 'rootOf');

    await call(owner, 'banForGood', member('greta').pubkey);
    const newRoot = await call(owner, 'rootOf');
    expect(newRoot).not.toBe(oldRoot);
    // The other pages get no input.
    await expect.poll(() => call(yuki, 'rootOf'), { timeout: 120_000 }).toBe(newRoot);
    // Messages go both ways, so reading and writing with the new keys are tested on both devices.
    await write(yuki, 'Still here');
    await owner.getByText('Still here').first().waitFor();
    await write(owner, 'After the change');
    await yuki.getByText('After the change').first().waitFor();
    // Lin's device is first opened after the ban and after the messages, so it stands for a member
    // who was offline.
    const lin = await openDevice('lin');
    await lin.getByText('After the change').first().waitFor();

    await greta.getByRole('heading', { name: 'You are banned' }).waitFor({ timeout: 120_000 });
    const opened = await call(greta, 'readEverything');
    // Shows that the function does return readable messages. Without this, the empty list expected
    // next would prove little.
    expect(opened).toContain('Before the change');
    expect(opened.filter((text) => ['After the change', 'Still here'].includes(text))).toEqual([]);
    // The invite link must not help the banned device either: what it finds behind the link is
    // still the old root.
    expect(await call(greta, 'rootBehind', own.inviteUrl)).toBe(oldRoot);
  },
  WHOLE_MS,
);
