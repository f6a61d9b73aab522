// Notifications from relay groups and workspaces while users are elsewhere, and how users join groups.
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, inject, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { encodeRelayForRoute } from '#src/core/config/relay-url.ts';
import { safeNaddrEncode, safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { closeClients, openClient } from '../../network/plain-client.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { openBrowser } from '../support/open-browser.ts';
import { publish } from '../support/publish.ts';
import { keepNotifications, shownOn } from '../support/shown-notifications.ts';
import { member, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

/** The program starts to follow groups after everything else has loaded. */
const PATIENT = { timeout: 90_000, interval: 2_000 };

let browser: Browser;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
afterEach(async () => {
  closeClients();
  await Promise.all(browser.contexts().map((context) => context.close()));
});

/** Opens the main chat, with notifications allowed. */
async function arrive(name: MemberName): Promise<Page> {
  const page = await (await browser.newContext({ permissions: ['notifications'], reducedMotion: 'reduce' })).newPage();
  await page.addInitScript(keepNotifications);
  await signIn(page, member(name).nsec);
  return page;
}

async function write(group: string, content: string, by: MemberName, named: MemberName): Promise<void> {
  const tags = [
    ['h', group],
    ['p', memberNamed(named).pubkey],
  ];
  const client = await openClient(inject('network').groups.relay);
  const text = `nostr:${safeNpubEncode(memberNamed(named).pubkey)} ${content}`;
  const message = memberNamed(by).sign({ kind: 9, created_at: nowSeconds(), content: text, tags });
  expect(await client.publish(message)).toBe('taken');
}

/** Writes to the main chat. */
async function say(text: string): Promise<void> {
  const [wrap] = await writeMessages('chat', [{ text, ms: Date.now() }]);
  for (const relay of inject('network').relays) await publish(relay, wrap!);
}

const invite = (page: Page, name: string) =>
  page.getByRole('article').filter({ hasText: name }).getByRole('button', { name: 'Join' });

test('a mention in a group causes a notification, and is listed with a link to the message', async () => {
  const bob = await arrive('bob');
  const isHeard = async () => {
    await write('quayside', 'is that your boat?', 'greta', 'bob');
    return (await shownOn(bob)).map(({ title }) => title);
  };
  await expect.poll(isHeard, PATIENT).toContainEqual(expect.stringContaining('Quayside'));

  await bob.getByRole('link', { name: 'Notifications' }).first().click();
  const row = bob.getByRole('listitem').filter({ hasText: 'Harbour Mast · #Quayside' }).first();
  await row.getByRole('button').click();
  await bob.getByRole('article').filter({ hasText: 'is that your boat?' }).first().waitFor();

  await bob.keyboard.press('Alt+ArrowDown');
  await bob.getByRole('textbox', { name: /Spare keys/ }).waitFor();
  await bob.keyboard.press('Control+k');
  await bob.keyboard.type('The Boat Shed');
  await bob.getByRole('option', { name: 'The Boat Shed', exact: true }).click();
  await bob.waitForURL(`**/s/${encodeRelayForRoute(inject('network').groups.workspace)}*`);
});

test('an invite card lets a user join a closed group, and a workspace after accepting its terms', async () => {
  const { inviteCode, relay, workspaceInvite } = inject('network').groups;
  const address = { kind: 39_000, pubkey: memberNamed('alice').pubkey, identifier: 'ladder-crew', relays: [relay] };
  await say(`nostr:${safeNaddrEncode(address)}?invite=${inviteCode}`);
  await say(workspaceInvite);
  const tomas = await arrive('tomas');

  await invite(tomas, 'ladder-crew').waitFor();
  await invite(tomas, 'ladder-crew').click();
  await tomas.getByRole('textbox', { name: /Ladder crew/ }).waitFor();
  await tomas.goBack();

  await invite(tomas, new URL(workspaceInvite).host).click();
  const dialog = tomas.getByRole('dialog');
  await dialog.getByRole('checkbox').first().click();
  await dialog.getByRole('checkbox').last().click();
  await dialog.getByRole('button', { name: 'Join' }).click();
  await tomas.getByRole('link', { name: 'general' }).first().waitFor();
});
