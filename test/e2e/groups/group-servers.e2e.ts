// Servers whose relays host channels: how users join them, and what their admins can do.
import { randomBytes } from 'node:crypto';
import type { Page } from 'playwright-core';
import { afterAll, expect, inject, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { PUT_USER_KIND } from '#src/groups/model/group-kinds.ts';
import { closeClients, openClient } from '../../network/plain-client.ts';
import { addToRelay } from '../../network/relay.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { setServers } from '../support/set-servers.ts';
import { dialogsClosed, pageFaults } from '../support/steps.ts';

const { arrive } = openMemberPages();
afterAll(closeClients);

async function openServer(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Servers' }).click();
  await page.getByRole('menuitem', { name: 'Harbour Mast' }).click();
  await channel(page, 'Quayside').waitFor();
}

const column = (page: Page) => page.getByRole('complementary').first();
const channel = (page: Page, name: string) => column(page).getByRole('link', { name });
/** A unique name, so that a retried test uses new channels. */
const newName = (name: string) => `${name} ${randomBytes(2).toString('hex')}`;
const dialog = (page: Page) => page.getByRole('dialog');

async function createChannel(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Create channel' }).click();
  await dialog(page).getByLabel('Channel name').fill(name);
  await dialog(page).getByRole('button', { name: 'Create channel' }).click();
}

async function choose(page: Page, item: string): Promise<void> {
  await page.getByRole('main').getByRole('button', { name: 'More options' }).first().click();
  await page.getByRole('menuitem', { name: item }).click();
}

/** Uses the member's menu in the member list, and confirms the question. */
async function changeMember(page: Page, name: string, change: string, confirm = change): Promise<void> {
  const members = page.getByRole('complementary', { name: 'Members' });
  await members.getByRole('button', { name }).first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Moderation' }).click();
  await page.getByRole('menuitem', { name: change }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: confirm, exact: true }).click();
}

/** The ID of the open channel. */
const openGroup = (page: Page) => decodeURIComponent(new URL(page.url()).pathname.split('/')[3] ?? '');

async function makeAdmin(groupId: string, name: MemberName): Promise<void> {
  const tags = [
    ['h', groupId],
    ['p', memberNamed(name).pubkey, 'admin'],
  ];
  const client = await openClient(inject('network').groups.relay);
  const request = memberNamed('alice').sign({ kind: PUT_USER_KIND, created_at: nowSeconds(), content: '', tags });
  expect(await client.publish(request)).toBe('taken');
}

test('an admin can create a channel, invite a user by link, remove the user and delete the channel', async () => {
  const [alice, tomas] = await Promise.all([arrive('alice'), arrive('tomas')]);
  const name = newName('Lost gloves');
  await openServer(alice);
  expect(await pageFaults(alice)).toEqual([]);
  await createChannel(alice, name);
  await channel(alice, name).and(alice.locator('[aria-current=page]')).waitFor();

  await choose(alice, 'Channel settings');
  await dialog(alice).getByRole('button', { name: 'Advanced' }).click();
  await dialog(alice).getByRole('switch', { name: 'Invite only' }).click();
  expect(await pageFaults(alice)).toEqual([]);
  await dialog(alice).getByRole('button', { name: 'Save changes' }).click();
  await dialog(alice).waitFor({ state: 'detached' });

  await choose(alice, 'Invite people');
  await dialog(alice).getByRole('button', { name: 'Copy link' }).click();
  await dialog(alice).getByRole('button', { name: 'Copied' }).waitFor();
  await alice.keyboard.press('Escape');
  await tomas.goto(await alice.evaluate(() => navigator.clipboard.readText()));
  await tomas.getByRole('button', { name: 'Join channel' }).click();
  await tomas.getByRole('textbox', { name: /^Message/ }).waitFor();

  await changeMember(alice, 'Tomáš', 'Make admin');
  await choose(tomas, 'Channel settings');
  await tomas.keyboard.press('Escape');
  await changeMember(alice, 'Tomáš', 'Remove role');
  await changeMember(alice, 'Tomáš', 'Remove from channel', 'Remove');
  await tomas.getByRole('textbox', { name: 'Invite code' }).waitFor();
  expect(await tomas.getByRole('textbox', { name: /^Message/ }).count()).toBe(0);

  await choose(alice, 'Delete channel');
  await alice.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await channel(alice, name).waitFor({ state: 'detached' });
});

test('concurrent changes of a channel by two admins are merged', async () => {
  await setServers('greta', inject('network').groups.relay);
  const [alice, greta] = await Promise.all([arrive('alice'), arrive('greta')]);
  await openServer(alice);
  const [name, nextName] = [newName('Buoys'), newName('Green buoys')];
  await createChannel(alice, name);
  await channel(alice, name).and(alice.locator('[aria-current=page]')).waitFor();
  await makeAdmin(openGroup(alice), 'greta');
  await greta.goto(alice.url());
  await Promise.all([choose(alice, 'Channel settings'), choose(greta, 'Channel settings')]);
  await dialog(alice).getByLabel('Channel name').fill(nextName);
  await dialog(greta).getByRole('button', { name: 'Advanced' }).click();
  await dialog(greta).getByLabel('Topic').fill('Who has painted them?');
  const save = (page: Page) => dialog(page).getByRole('button', { name: 'Save changes' }).click();
  await Promise.all([save(alice), save(greta)]);

  await Promise.all([alice, greta].map((page) => dialog(page).waitFor({ state: 'detached' })));
  const client = await openClient(inject('network').groups.relay);
  const read = async () => {
    const [group] = await client.query({ kinds: [39_000], '#d': [openGroup(alice)] });
    return group?.tags.filter(([name]) => name === 'name' || name === 'about');
  };
  await expect.poll(read).toEqual(
    expect.arrayContaining([
      ['name', nextName],
      ['about', 'Who has painted them?'],
    ]),
  );
  await channel(greta, nextName).waitFor();
});

test('a member who is no admin can’t change channels, even with a forged event', async () => {
  const bob = await arrive('bob');
  await openServer(bob);
  await createChannel(bob, 'My own');
  await dialog(bob).getByText('only those who run this relay can add groups').waitFor();
  await bob.keyboard.press('Escape');

  // A relay that accepts any event stores his forged group metadata in place of its own.
  const tags = [
    ['d', 'quayside'],
    ['name', 'Bobside'],
  ];
  const forged = memberNamed('bob').sign({ kind: 39_000, created_at: nowSeconds() + 5, content: '', tags });
  await addToRelay(inject('network').groups.relay, forged);
  await dialogsClosed(bob);
  await bob.reload();
  await bob.getByRole('button', { name: 'Servers' }).waitFor();
  await channel(bob, 'Quayside').click();
  await bob.getByRole('main').getByRole('button', { name: 'More options' }).first().click();
  await bob.getByRole('menuitem', { name: 'Mute channel' }).waitFor();
  for (const name of ['Channel settings', 'Invite people', 'Delete channel']) {
    expect(await bob.getByRole('menuitem', { name }).count()).toBe(0);
  }
  expect(await channel(bob, 'Bobside').count()).toBe(0);
});
