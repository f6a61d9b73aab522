// Members who look at the program on a desk or a phone; for files that need nothing of their own beside that.
import { chromium, type Browser, type BrowserContext, type BrowserContextOptions, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { CHROMIUM_ARGS, chromiumPath } from '../chromium.ts';
import { member, signIn } from './steps.ts';

export const DESK = { viewport: { width: 1440, height: 900 } };
export const PHONE = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true };

/** Pages on new devices, which close with their test. Called once, at the head of a file. */
export function openMemberPages() {
  let browser: Browser;
  const devices: BrowserContext[] = [];
  beforeAll(async () => {
    browser = await chromium.launch({ executablePath: chromiumPath(), args: CHROMIUM_ARGS });
  });
  afterAll(() => browser.close());
  afterEach(async () => {
    await Promise.all(devices.splice(0).map((device) => device.close()));
  });

  /** For somebody whom the device doesn't know. */
  async function openPage(options: BrowserContextOptions = DESK): Promise<Page> {
    const permissions = ['clipboard-read', 'clipboard-write'];
    const device = await browser.newContext({
      ...options,
      permissions,
      reducedMotion: 'reduce',
      serviceWorkers: 'block',
    });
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
  return { arrive, openPage };
}
