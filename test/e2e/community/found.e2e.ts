// Somebody has relays, a media server and nothing else.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { inject, test } from 'vitest';
import { startMediaServer } from '../../network/media-server.ts';
import { startTestRelay } from '../../network/relay.ts';
import { openBrowser } from '../support/open-browser.ts';
import { enterKey, openLogin } from '../support/steps.ts';

test('a community is founded on relays of its own, its owner writes in it, and somebody comes by the link', async () => {
  const [relay, media] = [await startTestRelay(), await startMediaServer()];
  const browser = await openBrowser();
  try {
    const { app } = inject('network');
    const asked = ['--name', 'Harbour', '--relays', relay.url, '--media', media.url, '--site', app];
    const { stdout } = await promisify(execFile)(process.execPath, ['scripts/found.mjs', ...asked]);
    const [key = ''] = /nsec1\w+/.exec(stdout) ?? [];
    const settings = JSON.parse(stdout.slice(stdout.indexOf('{'), stdout.lastIndexOf('}') + 1)) as Record<
      string,
      string
    >;
    const LOCAL_HOSTS = [relay.url, media.url].map((url) => new URL(url).host).join();
    const open = async () => {
      // A service worker would answer before the settings can be exchanged.
      const device = await browser.newContext({ serviceWorkers: 'block' });
      const body = `globalThis.ENV = ${JSON.stringify({ ...settings, LOCAL_HOSTS })};`;
      await device.route('**/env.js', (route) => route.fulfill({ contentType: 'text/javascript', body }));
      return device.newPage();
    };
    const owner = await open();
    await openLogin(owner);
    await enterKey(owner, key);
    const composer = owner.getByRole('textbox', { name: /^Message / });
    await composer.fill('Is anybody here yet?');
    await composer.press('Enter');
    await owner.getByRole('article').filter({ hasText: 'Is anybody here yet?' }).waitFor();

    const guest = await open();
    await guest.goto(settings.OSTREL_INVITE_URL ?? '');
    await guest.getByRole('button', { name: 'Sign in to accept' }).click();
    await enterKey(guest, nsecEncode(generateSecretKey()));
    await guest.getByRole('article').filter({ hasText: 'Is anybody here yet?' }).waitFor();
  } finally {
    await browser.close();
    await Promise.all([relay.close(), media.close()]);
  }
});
