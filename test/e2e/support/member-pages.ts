// Opens pages for members on desktop or phone. For test files that need no other setup.
import type { Browser, BrowserContext, BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, inject } from 'vitest';
import type { RelayScript, TestRelay } from '../../network/relay.ts';
import { openBrowser } from './open-browser.ts';
import { type OwnRelaysOptions, startOwnRelays } from './own-relays.ts';
import { member, signIn } from './steps.ts';

export const DESK = { viewport: { width: 1440, height: 900 } };
export const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };

interface MemberPagesOptions extends OwnRelaysOptions {
  /** Set this if the tests change the community, so that other files find it unchanged. */
  readonly inOwnCommunity?: boolean;
}

/** Call this once at the top of a test file. Each page is on a new device, which is closed after the test. */
export function openMemberPages({ inOwnCommunity = false, ...places }: MemberPagesOptions = {}) {
  let browser: Browser;
  let own: Awaited<ReturnType<typeof startOwnRelays>> | undefined;
  const devices: BrowserContext[] = [];
  beforeAll(async () => {
    browser = await openBrowser();
    if (inOwnCommunity) own = await startOwnRelays(places);
  });
  afterAll(async () => {
    await browser.close();
    await own?.close();
  });
  afterEach(async () => {
    await Promise.all(devices.splice(0).map((device) => device.close()));
    own?.reset();
  });

  /** Opens a page without a signed-in user. */
  async function openPage(options: BrowserContextOptions = DESK): Promise<Page> {
    const permissions = ['clipboard-read', 'clipboard-write'];
    const all: BrowserContextOptions = { reducedMotion: 'reduce', ...options, permissions, serviceWorkers: 'block' };
    const device = await (own ? own.openDevice(browser, all) : browser.newContext(all));
    devices.push(device);
    return device.newPage();
  }
  /** Signs in as a member, and opens the main chat. */
  async function arrive(name: string, options?: BrowserContextOptions): Promise<Page> {
    const page = await openPage(options);
    await signIn(page, member(name).nsec);
    await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
    return page;
  }
  /** A relay that accepts events from anybody. */
  const relayUrl = (): string => own?.relays[0].url ?? inject('network').relays[0]!;
  /** Makes the relays of `inOwnCommunity` misbehave until the test ends or this is called without a script. */
  const scriptRelays = (script?: RelayScript): void => own?.relays.forEach((relay) => relay.script(script));
  /** The relays of `inOwnCommunity`. */
  const ownRelays = (): readonly TestRelay[] => own?.relays ?? [];
  return { arrive, openPage, ownRelays, relayUrl, scriptRelays };
}
