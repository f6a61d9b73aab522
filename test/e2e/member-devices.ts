// Devices of members who call the functions behind the screens, in the page of the sources.
import type { Browser, Page } from 'playwright-core';
import { expect } from 'vitest';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import type { NetworkInfo } from '../network/network.ts';
import type { MemberTools } from './member-tools.tsx';

declare global {
  /** What `startMemberTools` has returned, in the page. */
  var memberTools: () => MemberTools | undefined;
}

/** A busy machine takes its time to compile all sources for the first page. */
const OPENING_MS = 240_000;

/** A member's own device, with the community open. */
export async function openMemberDevice(browser: Browser, network: NetworkInfo, name: string): Promise<Page> {
  const { app, communityId, mainChannelId, members } = network;
  const { nsec, pubkey } = members.find((member) => member.name === name)!;
  const context = await browser.newContext({ serviceWorkers: 'block' });
  const login = JSON.stringify([{ id: name, type: 'nsec', pubkey, data: { nsec } }]);
  await context.addInitScript(([key, value]) => localStorage.setItem(key!, value!), [LOGIN_KEY, login]);
  const page = await context.newPage();
  await page.goto(`${app}/c/${communityId}/${mainChannelId}`, { timeout: OPENING_MS });
  // As a text, since the test runner would rewrite the import. It fails while the page is still loading.
  const load = `import('/test/e2e/member-tools.tsx').then(({ startMemberTools }) => {
    globalThis.memberTools ??= startMemberTools('${communityId}');
    return globalThis.memberTools()?.state.rankedRoster === true;
  })`;
  await expect.poll(() => page.evaluate<boolean>(load).catch(() => false), { timeout: OPENING_MS }).toBe(true);
  return page;
}

/** Calls what the screens of this device would call. */
export async function on<Args, Result>(
  device: Page,
  run: (tools: MemberTools, args: Args) => Result | Promise<Result>,
  args: Args,
): Promise<Result> {
  const tools = await device.evaluateHandle(() => globalThis.memberTools()!);
  return tools.evaluate(run as never, args) as Promise<Result>;
}
