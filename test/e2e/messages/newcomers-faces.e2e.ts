// Whoever hosts a picture learns who loads it, and when. So pictures of newcomers aren't loaded unasked.
import type { Page } from 'playwright-core';
import { afterAll, beforeEach, describe, expect, test } from 'vitest';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { needs } from '../../real-servers.ts';
import { joinVoice, openCallers } from '../support/callers.ts';
import { showFaces, startFaceHost } from '../support/face-host.ts';
import { DESK } from '../support/member-pages.ts';
import { openBrowser } from '../support/open-browser.ts';
import { startOwnRelays } from '../support/own-relays.ts';
import { member, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

/**
 * The host's `asked` set is shared by all tests of the file and holds the names whose pictures
 * were requested. It is emptied before each test, because the tests end by comparing the whole
 * set.
 */
const faces = await startFaceHost();
afterAll(faces.close);
beforeEach(() => faces.asked.clear());

/** Notes the icons of the notifications that the page shows. */
function noteIcons(): void {
  // Runs inside the page as an init script, so it can't use anything from this module. The list
  // starts empty again with each document that loads.
  const icons: string[] = [];
  const Shown = Notification;
  // The subclass still calls the real constructor, so notifications appear as before. One without
  // an icon is noted as an empty string, which can't contain a host name.
  globalThis.Notification = class extends Shown {
    constructor(title: string, options?: NotificationOptions) {
      super(title, options);
      icons.push(options?.icon ?? '');
    }
  };
  // Puts the list on the global object, where a later `page.evaluate` can read it.
  Object.assign(globalThis, { icons });
}

const shownIn = (place: string, page: Page) =>
  page.locator(place).filter({ has: page.locator('.avatar-image[data-shown]') });

describe('the picture of a newcomer is not loaded', async () => {
  const [browser, network] = await Promise.all([openBrowser(...faces.args), startOwnRelays()]);
  afterAll(() => Promise.all([browser.close(), network.close()]));

  // Each row pairs a place with a check that answers at once instead of waiting. That lets the
  // test poll it for a picture that must appear, and ask it once for the one that must not.
  test.each<[place: string, seen: (page: Page, name: MemberName) => Promise<boolean>]>([
    [
      'on the page "Notifications"',
      async (page, name) => {
        const link = page.getByRole('link', { name: 'Notifications' }).first();
        // The check is polled, so it follows the link only while the page is somewhere else.
        if (!page.url().endsWith('/notifications')) await link.click();
        return shownIn('li', page)
          .filter({ hasText: `${name} calls` })
          .isVisible();
      },
    ],
    [
      'for notifications of the open page',
      (page, name) =>
        page.evaluate(
          (host) => (globalThis as unknown as { icons: string[] }).icons.some((icon) => icon.includes(host)),
          `//${name}.faces.`,
        ),
    ],
  ])('%s', async (_, isSeen) => {
    // Ines gets a picture too. Otherwise its absence would prove nothing.
    await showFaces(network.relays, 'bob', 'greta', 'ines');
    const device = await network.openDevice(browser, { permissions: ['notifications'] });
    const alice = await device.newPage();
    // Init scripts affect only documents loaded afterwards, so this has to come before signing in.
    await alice.addInitScript(noteIcons);
    await signIn(alice, member('alice').nsec);
    await alice.getByRole('article').filter({ hasText: 'Old times' }).waitFor();
    // Ines writes first. Once the pictures of the two later authors are seen, her message has long
    // been on the relays, and the single check for her means something.
    for (const name of ['ines', 'bob', 'greta'] as const) {
      const tags = [['p', memberNamed('alice').pubkey]];
      const channel = { bob: 'antennas', greta: 'build-logs', ines: 'pass-times' }[name];
      const wraps = await writeMessages(channel, [{ text: `${name} calls`, tags, ms: Date.now() }], name);
      for (const relay of network.relays) relay.add(...wraps);
    }
    for (const name of ['bob', 'greta'] as const) await expect.poll(() => isSeen(alice, name)).toBe(true);
    expect(await isSeen(alice, 'ines')).toBe(false);
    // Sorted, since the pictures can be requested in either order. This also catches a picture of
    // Ines that was fetched but not displayed.
    expect([...faces.asked].toSorted()).toEqual(['bob', 'greta']);
    await device.close();
  });
});

describe('a call', needs('livekit-server'), () => {
  const { arrive, relays } = openCallers();
  test('shows the picture of somebody whom the user follows, but not that of a newcomer', async () => {
    await showFaces(relays(), 'bob', 'ines');
    // Only Alice's page is opened with the arguments of the face host. She comes last, hence
    // `pages[2]` below.
    const pages = await Promise.all([arrive('bob'), arrive('ines'), arrive('alice', DESK, faces.args)]);
    for (const page of pages) await joinVoice(page);
    const call = pages[2].getByRole('region', { name: 'Call' });
    // Both names must be in the call before pictures are counted. Without Ines there, a count of 2
    // would say nothing about her.
    for (const name of ['bob', 'ines']) await call.getByText(name, { exact: true }).waitFor();
    // Bob's, and her own.
    await expect.poll(() => call.locator('.avatar-image[data-shown]').count()).toBe(2);
    // Two pictures are shown but one name was asked for, as `showFaces` wasn't called for Alice.
    expect([...faces.asked]).toEqual(['bob']);
  });
});
