// Members who look at the program on a desk or a phone; for files that need nothing of their own beside that.
import type { Browser, BrowserContext, BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, inject } from 'vitest';
import type { RelayScript, TestRelay } from '../../network/relay.ts';
import { openBrowser } from './open-browser.ts';
import { type OwnRelaysOptions, startOwnRelays } from './own-relays.ts';
import { member, signIn } from './steps.ts';

export const DESK = { viewport: { width: 1440, height: 900 } };
export const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };

interface MemberPagesOptions extends OwnRelaysOptions {
  /** For whoever changes the community: other files meet it as it was. */
  readonly inOwnCommunity?: boolean;
}

/** Pages on new devices, which close with their test. Called once, at the head of a file. */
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

  /** For somebody whom the device doesn't know. */
  async function openPage(options: BrowserContextOptions = DESK): Promise<Page> {
    const permissions = ['clipboard-read', 'clipboard-write'];
    const all: BrowserContextOptions = { reducedMotion: 'reduce', ...options, permissions, serviceWorkers: 'block' };
    const device = await (own ? own.openDevice(browser, all) : browser.newContext(all));
    devices.push(device);
    return device.newPage();
  }
  /** A member, signed in and with the main chat open. */
  async function arrive(name: string, options?: BrowserContextOptions): Promise<Page> {
    const page = await openPage(options);
    await signIn(page, member(name).nsec);
    await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
    return page;
  }
  /** Of a relay that takes what anybody sends. */
  const relayUrl = (): string => own?.relays[0].url ?? inject('network').relays[0]!;
  /** Those of an own community misbehave until the test is over, or until they are told to stop. */
  const scriptRelays = (script?: RelayScript): void => own?.relays.forEach((relay) => relay.script(script));
  /** Of an own community. */
  const ownRelays = (): readonly TestRelay[] => own?.relays ?? [];
  return { arrive, openPage, ownRelays, relayUrl, scriptRelays };
}
