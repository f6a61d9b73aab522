// Bans that change the keys, tested through the functions behind the UI.
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import { openBrowser } from '../support/open-browser.ts';
import { on, openMemberDevice } from '../support/member-devices.ts';
import { startNetworkWithTools } from '../support/network-with-tools.ts';

/**
 * Replaced before each test. The helpers below read it when they are called, so they work only
 * inside a test.
 */
let network: Awaited<ReturnType<typeof startNetworkWithTools>>;
let browser: Browser;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
beforeEach(async () => {
  network = await startNetworkWithTools();
  // Vitest runs a function returned from beforeEach as cleanup after the test.
  return () => network.close();
});

const openDevice = (name: string) => openMemberDevice(browser, network.info, name);
const keyOf = (name: string) => network.info.members.find((member) => member.name === name)!.pubkey as Pubkey;
/**
 * An error counts as "no epoch yet", so a poll goes on while the page can't answer, for instance
 * during a reload.
 */
const epochOn = (device: Page) => on(device, ({ community }) => community.rootEpoch, undefined).catch(() => undefined);
const SLOW = { timeout: 150_000 };

/** Bans a member permanently. Retries, because the member list may still be loading. */
async function ban(device: Page, target: Pubkey, closesPage = false): Promise<unknown> {
  let outcome: unknown;
  const attempt = async () => {
    const request = { target, closesPage };
    // The callback runs in the page and can't see the test's variables, so they are passed in as
    // `asked`.
    outcome = await on(
      device,
      ({ moderation }, asked) =>
        moderation.ban({
          target: asked.target,
          forceRotate: true,
          // The reload interrupts the ban halfway. The call then fails, and the catch below turns
          // the error into text.
          onPhase: (phase) => {
            if (asked.closesPage && phase === 'roles') location.reload();
          },
        }),
      request,
    ).catch((error: Error) => error.message);
    return String(outcome);
  };
  // Only "Still reading" leads to another attempt. A result object becomes "[object Object]" and
  // ends the poll, and so does any other error, whose message is then returned to the caller.
  await expect.poll(attempt, SLOW).not.toContain('Still reading');
  return outcome;
}

test('a ban changes the community’s keys, even if the page closes during the ban', async () => {
  const [owner, ines] = [await openDevice('owner'), await openDevice('ines')];
  // Permissions are bit flags, so the role keeps the default ones and gains two more.
  const permissions = DEFAULT_EVERYONE_PERMISSIONS | P.MANAGE_ROLES | P.BAN;
  const fields = { name: 'Warden', permissions, color: 0 };
  const warden = await on(owner, ({ ranked }, role) => ranked.createRole(role), fields);
  const grant = { member: keyOf('ines'), roleIds: [warden] };
  await on(owner, ({ roles }, { member, roleIds }) => roles.setMemberRoles({ member, change: () => roleIds }), grant);
  // The role was granted on the owner's device, so wait until the change has reached ines before
  // she bans anyone.
  await expect.poll(() => on(ines, ({ community }) => community.controlRoot !== undefined, undefined)).toBe(true);

  // An error message would be a string and fail this match, so a failed ban can't go unnoticed
  // here.
  expect(await ban(ines, keyOf('tomas'))).toMatchObject({ rekeyed: true, banned: [keyOf('tomas')] });
  await expect.poll(() => epochOn(owner), SLOW).toBe(1n);

  await ban(owner, keyOf('yuki'), true);
  // The result of the interrupted ban is ignored. What counts is that another device reaches the
  // next epoch, 2n after 1n, and knows both banned members.
  await expect.poll(() => epochOn(ines), SLOW).toBe(2n);
  await expect.poll(() => on(ines, ({ state }) => state.banned.size, undefined)).toBe(2);
}, 600_000);
