// Members' devices on which tests call the functions behind the UI.
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { expect } from 'vitest';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import type { NetworkInfo } from '../../network/network.ts';
import type { MemberTools } from './member-tools.tsx';

declare global {
  /** The function that `startMemberTools` returned in this page. */
  var memberTools: () => MemberTools | undefined;
}

/** Other tests may keep the machine busy. */
const OPENING_MS = 240_000;

/** Opens the community on a new device of this member. */
export async function openMemberDevice(browser: Browser, network: NetworkInfo, name: string): Promise<Page> {
  const { nsec, pubkey } = network.members.find((member) => member.name === name)!;
  const context = await browser.newContext({ reducedMotion: 'reduce', serviceWorkers: 'block' });
  const login = JSON.stringify([{ id: name, type: 'nsec', pubkey, data: { nsec } }]);
  await context.addInitScript(([key, value]) => localStorage.setItem(key!, value!), [LOGIN_KEY, login]);
  return openMemberTab(context, network);
}

/** Opens another tab on such a device. */
export async function openMemberTab(context: BrowserContext, network: NetworkInfo): Promise<Page> {
  const { app, communityId, mainChannelId } = network;
  const page = await context.newPage();
  await page.goto(`${app}/c/${communityId}/${mainChannelId}`, { timeout: OPENING_MS });
  const load = () =>
    page.evaluate(async (id) => {
      const { startMemberTools } = await pageTools.member();
      globalThis.memberTools ??= startMemberTools(id);
      return globalThis.memberTools()?.state.rankedRoster === true;
    }, communityId);
  // Fails while the page is still loading.
  await expect.poll(() => load().catch(() => false), { timeout: OPENING_MS }).toBe(true);
  return page;
}

/** Calls `run` on the device, with the functions that its UI would call. */
export async function on<Args, Result>(
  device: Page,
  run: (tools: MemberTools, args: Args) => Result | Promise<Result>,
  args: Args,
): Promise<Result> {
  const tools = await device.evaluateHandle(() => globalThis.memberTools()!);
  return tools.evaluate(run as never, args) as Promise<Result>;
}
