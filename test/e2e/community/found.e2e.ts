// Founding a community with nothing but relays and a media server.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { BrowserContext, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { startMediaServer } from '../../network/media-server.ts';
import { drawPortrait } from '../../network/portrait.ts';
import { startTestRelay } from '../../network/relay.ts';
import { openBrowser } from '../support/open-browser.ts';
import { enterKey, openLogin, pickFiles } from '../support/steps.ts';

/** Collects all hosts that the device's pages contact, even if they can't be reached. */
function noteHosts(device: BrowserContext, hosts: Set<string>): void {
  // Addresses such as `data:` and `blob:` contact no host and are skipped. `host` includes the
  // port, which keeps local servers on the same machine apart.
  const note = (address: string) => /^(?:http|ws)s?:/.test(address) && hosts.add(new URL(address).host);
  // Must be called before the device opens its first page. Requests can be observed for the whole
  // device, but WebSockets only page by page, so each new page gets its own listener.
  device.on('request', (request) => note(request.url()));
  device.on('page', (page) => page.on('websocket', (socket) => note(socket.url())));
}

/**
 * Sends a text and waits until it appears in the conversation. Only the first line is looked for,
 * as a line break or a link may be displayed differently from how it was typed.
 */
async function say(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: /^Message / }).fill(text);
  await page.getByRole('button', { name: 'Send message' }).click();
  await messageOf(page, text.split('\n')[0]!).waitFor();
}
const messageOf = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });

test('members can chat in a new community, and its pages contact only the configured hosts', async () => {
  const [relay, media] = [await startTestRelay(), await startMediaServer()];
  const browser = await openBrowser();
  try {
    const { app } = inject('network');
    const options = ['--name', 'Harbour', '--relays', relay.url, '--media', media.url, '--site', app];
    // Runs the script as a user would, in a separate process with the same Node.js. A failing exit
    // code rejects the promise and ends the test here.
    const { stdout } = await promisify(execFile)(process.execPath, ['scripts/found.mjs', ...options]);
    // The owner's new key is found by its prefix anywhere in the output. If there is none, `key`
    // is empty and the login below can't succeed.
    const [key = ''] = /nsec1\w+/.exec(stdout) ?? [];
    // The settings are everything from the first opening brace to the last closing one. The text
    // around them may change, but must not contain braces.
    const settings = JSON.parse(stdout.slice(stdout.indexOf('{'), stdout.lastIndexOf('}') + 1)) as Record<
      string,
      string
    >;
    const named = [relay.url, media.url].map((url) => new URL(url).host);
    const asked = new Set<string>();
    // Each call makes a separate browser context with its own storage, so owner and guest don't
    // share a login. All of them record into the same set.
    const open = async () => {
      // A service worker would answer before the test can replace the settings.
      const device = await browser.newContext({ serviceWorkers: 'block' });
      noteHosts(device, asked);
      // The app reads its settings from this script, so the pages run with what the founding
      // script printed. The relay and the media server run on this machine, so their hosts are
      // listed as local ones in addition.
      const body = `globalThis.ENV = ${JSON.stringify({ ...settings, LOCAL_HOSTS: named.join() })};`;
      await device.route('**/env.js', (route) => route.fulfill({ contentType: 'text/javascript', body }));
      return device.newPage();
    };
    const owner = await open();
    await openLogin(owner);
    await enterKey(owner, key);
    await say(owner, 'Is anybody here yet?');
    // A page that fetched a preview for one of these two links would add a foreign host to the
    // set, and the last check would fail.
    await say(owner, 'Build this\nhttps://github.com/rooftop/kettle');
    await say(owner, 'Read this\nhttps://weather.example/roof');

    const guest = await open();
    guest.setDefaultTimeout(90_000);
    await guest.goto(settings.OSTREL_INVITE_URL ?? '');
    await guest.getByRole('button', { name: 'Create account and join' }).click();
    await guest.getByLabel('Your name').fill('Nora');
    await guest.getByRole('button', { name: 'Continue' }).click();
    await messageOf(guest, 'Is anybody here yet?').waitFor();
    const buffer = Buffer.from(drawPortrait('a1'.repeat(32)));
    // The picture is attached first and goes out with the next message, which brings the media
    // server into use.
    await pickFiles(guest, { name: 'harbour.png', mimeType: 'image/png', buffer });
    await say(guest, 'I am, and this is the harbour');
    await messageOf(owner, 'this is the harbour').waitFor();
    await messageOf(guest, 'this is the harbour').getByRole('button', { name: 'Nora' }).click();
    await guest.getByRole('button', { name: 'View profile', exact: true }).click();
    await guest.getByRole('dialog', { name: 'Profile', exact: true }).getByRole('heading', { name: 'Nora' }).waitFor();

    await guest.goto(`${app}/discover?tab=communities`);
    await guest.getByRole('searchbox', { name: 'Search communities…' }).waitFor();
    // Wait until the page is quiet before going on, as leaving it early could cut off requests
    // that belong in the set.
    await guest.waitForLoadState('networkidle');
    // Searching renders all panes.
    await guest.goto(`${app}/settings`);
    await guest.getByRole('button', { name: 'Search settings' }).click();
    await guest.getByRole('searchbox', { name: 'Search settings…' }).fill('proxy');
    await guest.getByText('Load images through a proxy').waitFor();
    await guest.waitForLoadState('networkidle');
    // The lists must be equal, so this fails if a foreign host was contacted, but also if one of
    // the three expected ones never was. Sorting is needed because a set keeps the order of first
    // contact.
    expect([...asked].toSorted()).toEqual([new URL(app).host, ...named].toSorted());
  } finally {
    // The browser closes first, so its pages don't try to reconnect to servers that are already
    // gone.
    await browser.close();
    await Promise.all([relay.close(), media.close()]);
  }
});
