// Running a community: its owner, a moderator, a member and a stranger, each on their own device. The tests call the
// functions behind the UI, and check what the others see.
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { openBrowser } from '../support/open-browser.ts';
import type { ActionInput, ActionName, ActionResult } from '../support/community-tools.ts';
import { startNetworkWithTools } from '../support/network-with-tools.ts';
import { enterKey, followTopic } from '../support/steps.ts';

/**
 * These are set once and shared by all tests below, so what one test changes in the community is
 * still there for the next. Channels created in the network's community therefore have the current
 * time in their names, which also keeps repeated attempts apart.
 */
let network: Awaited<ReturnType<typeof startNetworkWithTools>>;
let browser: Browser;
let owner: Page;
let moderator: Page;
let member: Page;

beforeAll(async () => {
  // openDevice reads the network's info and the browser, so both must exist before the three pages
  // are opened together.
  network = await startNetworkWithTools();
  browser = await openBrowser();
  [owner, moderator, member] = await Promise.all([openDevice('owner'), openDevice('alice'), openDevice('greta')]);
});
afterAll(async () => {
  await browser.close();
  await network.close();
});

/** Other tests may keep the machine busy. */
const PATIENCE_MS = 120_000;

/** Opens the local network's community on a new device. */
async function openDevice(name: string): Promise<Page> {
  // Without the permission, the page would ask for it after some time without input.
  const context = await browser.newContext({
    reducedMotion: 'reduce',
    serviceWorkers: 'block',
    permissions: ['notifications'],
  });
  const page = await context.newPage();
  // Applies to every later wait on this page that has no timeout of its own.
  page.setDefaultTimeout(PATIENCE_MS);
  const { app, members } = network.info;
  await page.goto(app);
  await page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).click();
  await enterKey(page, members.find((each) => each.name === name)!.nsec);
  await channelOn(page, 'Chat').waitFor();
  // The channel link can appear before the page's tools are ready, so the community is awaited as
  // well. The function returns nothing, which keeps evaluate from serialising the community.
  await page.evaluate(async () => {
    await pageTools.community();
  });
  return page;
}

/** Performs an action as the user whose page it is. */
async function act<Name extends ActionName>(
  page: Page,
  name: Name,
  input: ActionInput<Name>,
  communityId = network.info.communityId,
): Promise<ActionResult<Name>> {
  // The callback runs in the page and can't see this function's variables, so everything it needs
  // is passed as one serialisable tuple. If the action is refused there, the error rejects this
  // promise too, which the tests for missing permissions depend on. The casts restore the types
  // that are lost on the way.
  const result = await page.evaluate(
    ([id, action, argument]) => globalThis.communityTools!.act(id as CommunityId, action, argument as never),
    [communityId, name, input] as const,
  );
  return result as ActionResult<Name>;
}

/**
 * Anchored at the start only, so a link still matches when more text follows the name. The name
 * becomes part of a pattern: it must not contain special characters, and a channel whose name
 * begins with another's is found along with it.
 */
const channelOn = (page: Page, name: string) => page.getByRole('link', { name: new RegExp(`^${name}`) });
/**
 * Polled, because a change made on one device takes a while to reach the others.
 */
const isGone = (page: Page, name: string) => expect.poll(() => channelOn(page, name).count()).toBe(0);

test('an owner can create a community, and others can join by its invite link', async () => {
  const communityId = await owner.evaluate(() => globalThis.communityTools!.found('Harbour'));
  await act(owner, 'createChannel', { name: 'tides' }, communityId);
  const url = await act(owner, 'createInviteLink', {}, communityId);
  expect(await member.evaluate((link) => globalThis.communityTools!.join(link), url)).toBe('Harbour');
  // A new community already has the channels 'general' and 'private'. The joined member's list
  // lacks 'private', while the owner's contains it.
  expect(await act(member, 'listChannels', undefined, communityId)).toEqual(['general', 'tides']);
  expect(await act(owner, 'listChannels', undefined, communityId)).toEqual(['general', 'private', 'tides']);
});

test('a moderator can manage channels; a member cannot, even with a forged event', async () => {
  const run = Date.now();
  const [first, name, category] = [`lost-and-found-${run}`, `lost-things-${run}`, `Attic ${run}`];
  const { channelIdHex } = await act(moderator, 'createChannel', { name: first });
  await followTopic(member, first);
  const mine = { channelIdHex, name: 'mine' };
  // The regular action must be refused with a message about the permission. The forged one below
  // may fail with any error.
  await expect(act(member, 'renameChannel', mine)).rejects.toThrow('permission to manage channels');
  await expect(act(member, 'forgeChannelName', mine)).rejects.toThrow();

  await act(moderator, 'renameChannel', { channelIdHex, name });
  // Waiting on the member's page after a change shows that it has arrived there, and keeps the
  // next change from overtaking it.
  await channelOn(member, name).waitFor();
  await act(owner, 'nameCategory', { channelIds: [channelIdHex], name: category });
  await member.getByRole('button', { name: category }).waitFor();

  await act(owner, 'privatiseChannel', { channelIdHex });
  await isGone(member, name);
  await followTopic(owner, name);
  await act(owner, 'publiciseChannel', { channelIdHex });
  await channelOn(member, name).waitFor();
  await act(moderator, 'deleteChannel', { channelIdHex });
  await isGone(member, name);
});

test('a channel that a moderator moves has its new position for all members', async () => {
  const [a, b] = ['a', 'b'].map((name) => `${name}-${Date.now()}`);
  // Reduces the member's list to the two new channels, so channels left by other tests don't
  // matter.
  const order = async () => (await act(member, 'listChannels', undefined)).filter((name) => name === a || name === b);
  const ids: ChannelId[] = [];
  // Created one after the other, because the first check expects them in order of creation.
  for (const name of [a!, b!]) ids.push((await act(moderator, 'createChannel', { name })).channelIdHex);
  expect(await order()).toEqual([a, b]);
  // Positions are indexes in the moderator's own list. With [general, a, b], a is at 1; moving b
  // to 1 gives [general, b, a], which the member must see as well.
  const position = (await act(moderator, 'listChannels', undefined)).indexOf(a!);
  await act(moderator, 'arrangeChannels', [{ idHex: ids[1]!, position }]);
  expect(await order()).toEqual([b, a]);
});

test('an invite link works until it expires or is revoked', async () => {
  // Long enough to create the link while it is valid, and short enough to wait for.
  const endMs = Date.now() + 3_000;
  const [kept, ended] = [
    await act(moderator, 'createInviteLink', {}),
    await act(moderator, 'createInviteLink', { expiresAtMs: endMs }),
  ];
  // A new context has no storage in common with the other devices, so nobody is signed in.
  const stranger = await (await browser.newContext({ reducedMotion: 'reduce', serviceWorkers: 'block' })).newPage();
  stranger.setDefaultTimeout(PATIENCE_MS);
  await stranger.goto(kept);
  await stranger.getByRole('button', { name: 'Sign in to accept' }).waitFor();
  await act(moderator, 'revokeInviteLink', { url: kept });
  // The page has already shown the link as valid, so it is loaded again to check its state anew.
  await stranger.reload();
  await stranger.getByText('this invite link has been revoked').waitFor();

  // Waits only for what is left. If the steps above took 1.2 s, that is about 1.8 s; if they took
  // 5 s, the maximum turns the negative rest into 0.
  await stranger.waitForTimeout(Math.max(0, endMs - Date.now()));
  await stranger.goto(ended);
  await stranger.getByText('this invite link has expired').waitFor();
});

test('only members with write permission can write in a restricted channel, also after a reload', async () => {
  const logBook = `log-book-${Date.now()}`;
  const { channelIdHex: scope } = await act(owner, 'createChannel', { name: logBook });
  const { pubkey: id } = network.info.members.find(({ name }) => name === 'greta')!;
  const { SEND_MESSAGES } = PERMISSIONS;
  // Writing is denied to everyone and then allowed to greta alone, so her own overwrite must
  // outweigh the general one. Permissions are bigint masks, and 0n stands for none.
  await act(owner, 'setOverwrite', { scope, target: { kind: 'everyone' }, allow: 0n, deny: SEND_MESSAGES });
  await act(owner, 'setOverwrite', { scope, target: { kind: 'member', id }, allow: SEND_MESSAGES, deny: 0n });
  // Bob has no overwrite of his own, so the denial for everyone applies to him.
  const reader = await openDevice('bob');
  await followTopic(reader, logBook);
  await channelOn(reader, logBook).click();
  await reader.getByText("You can't send messages in this channel.").waitFor();

  await followTopic(member, logBook);
  await channelOn(member, logBook).click();
  // The text is awaited on the reader's page, not the writer's, so a message that was only
  // displayed locally wouldn't pass.
  const write = async (text: string) => {
    const composer = member.getByRole('textbox', { name: `Message #${logBook}` });
    await composer.fill(text);
    await composer.press('Enter');
    await reader.getByText(text).waitFor();
  };
  await write('Fog until noon');
  // After the reload, the page has to work out the permission again before the composer can be
  // filled.
  await member.reload();
  await write('Clear since one');
  // The count doesn't wait, but the reader has just received a message in this channel, so the
  // channel is known to be on display.
  expect(await reader.getByRole('textbox', { name: `Message #${logBook}` }).count()).toBe(0);
});
