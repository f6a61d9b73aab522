// Roles: the owner creates, sorts and assigns them, and members get their permissions.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { mainChat, member, pickFiles } from '../support/steps.ts';

const { arrive } = openMemberPages({ inOwnCommunity: true });

const KEYS_MS = 90_000;

const channel = (page: Page, name: string) => page.getByRole('link', { name: new RegExp(`^${name}`) });
const handles = (page: Page) => page.getByRole('button', { name: /^Reorder / });

async function openRolesOf(owner: Page): Promise<void> {
  await owner.getByRole('button', { name: /Community menu/ }).click();
  await owner.getByRole('button', { name: 'Moderation' }).click();
  await owner.getByRole('button', { name: 'Roles', exact: true }).click();
}

test('a message deleted by staff stays deleted after their role is removed, if the owner chooses that', async () => {
  const [owner, bob] = await Promise.all([arrive('owner'), arrive('bob')]);
  const messageOn = (page: Page) => page.getByRole('region', { name: 'Messages' }).getByText(LAST_WORDS);
  await openRolesOf(owner);
  await owner.getByRole('button', { name: /^Organisers/ }).click();
  await owner.getByRole('checkbox', { name: 'Manage messages' }).check();
  await owner.getByRole('button', { name: 'Save' }).click();
  await owner.getByRole('button', { name: 'Create role' }).waitFor();
  const deletion = bob.getByRole('menuitem', { name: 'Delete message' });
  await expect
    .poll(async () => {
      await bob.keyboard.press('Escape');
      await messageOn(bob).click({ button: 'right' });
      await bob.getByRole('menuitem', { name: 'Moderation' }).click();
      await bob
        .getByRole('menuitem', { name: /^Report/ })
        .or(deletion)
        .first()
        .waitFor();
      return deletion.count();
    })
    .toBe(1);
  await deletion.click();
  await bob.getByRole('button', { name: 'Delete', exact: true }).click();
  await messageOn(bob).waitFor({ state: 'detached' });

  await owner.goto(mainChat());
  await owner.getByText('I sanded the handle').waitFor();
  await messageOn(owner).waitFor({ state: 'detached' });
  await openRolesOf(owner);
  await owner.getByRole('button', { name: /^Organisers/ }).click();
  const question = owner.getByRole('alertdialog', { name: 'Keep earlier moderation in force?' });
  const confirm = owner.getByRole('dialog').getByRole('button', { name: 'Delete role' });
  await owner.getByRole('button', { name: 'Delete role' }).click();
  await confirm.click();
  await question.getByText('1 deletion of a message').waitFor();
  await question.locator(':focus').waitFor();
  await owner.keyboard.press('Escape');
  await owner.getByText('You cancelled this change.').waitFor();
  await confirm.click();
  await question.getByRole('button', { name: 'Keep in force' }).click();
  await owner.getByRole('button', { name: 'Create role' }).waitFor();
  await owner.getByRole('button', { name: /^Organisers/ }).waitFor({ state: 'detached' });

  const later = await arrive('sven');
  await later.getByText('I sanded the handle').waitFor();
  expect(await messageOn(later).count()).toBe(0);
});

test('what a channel denies its members is refused with the reason, even if it was begun before', async () => {
  const [owner, sven] = await Promise.all([arrive('owner'), arrive('sven')]);
  const name = 'weather-pictures';
  await channel(sven, name).click();
  const composer = sven.getByRole('textbox', { name: `Message #${name}` });
  await composer.waitFor();
  await pickFiles(sven, { name: 'pass.txt', mimeType: 'text/plain', buffer: Buffer.from('21:04') });
  await sven.locator('.composer-box').getByText('pass.txt').waitFor();
  const gifs = sven.getByRole('button', { name: 'GIFs' });
  await gifs.waitFor();

  await channel(owner, name).click({ button: 'right' });
  await owner.getByRole('menuitem', { name: 'Permissions' }).click();
  const permissions = owner.getByRole('dialog', { name: 'Permissions' });
  for (const denied of ['Attach files', 'Add reactions', 'Reply in threads']) {
    await permissions.getByRole('radiogroup', { name: denied }).getByRole('radio', { name: 'Deny' }).click();
  }
  await permissions.getByRole('button', { name: 'Save' }).click();
  await owner.getByText('Permissions saved').waitFor();

  await gifs.waitFor({ state: 'detached' });
  await composer.press('Enter');
  await sven.getByText("You can't attach files in this channel.").first().waitFor();
  const messages = sven.getByRole('region', { name: 'Messages' });
  await messages
    .getByRole('button', { name: /reactions?$/ })
    .first()
    .click();
  await sven.getByText("You can't react to messages in this channel.").first().waitFor();
  await messages.getByText('I held my breath').click({ button: 'right' });
  await sven.getByRole('menuitem', { name: 'Reply', exact: true }).waitFor();
  expect(await sven.getByRole('menuitem', { name: /Reply in thread|👍/ }).count()).toBe(0);
});

test('a role can be created, ranked by keyboard and assigned, and deleting it removes its permissions', async () => {
  const [owner, guest] = await Promise.all([arrive('owner'), arrive('sven')]);
  const run = Date.now() % 100_000;
  const [stewards, lamps] = [`Stewards ${run}`, `Lamps ${run}`];
  const openRoles = () => openRolesOf(owner);
  const create = async (role: string, ...permissions: string[]) => {
    await owner.getByRole('button', { name: 'Create role' }).click();
    await owner.getByRole('textbox', { name: 'Role name' }).fill(role);
    for (const permission of permissions) await owner.getByRole('checkbox', { name: permission }).check();
    await owner.getByRole('button', { name: 'Save' }).click();
    await owner.getByRole('button', { name: `Reorder ${role}` }).waitFor();
  };

  // Without the permission, members can't see the roles.
  await guest.goto(mainChat().replace(/[^/]+$/, 'roles'));
  await guest.getByText("You don't have permission to see this.").waitFor();
  expect(await guest.getByRole('button', { name: 'Roles' }).count()).toBe(0);
  expect(await channel(guest, 'key-holders').count()).toBe(0);

  await openRoles();
  await create(lamps);
  await create(stewards, 'Manage channels');
  await owner.getByRole('button', { name: `Reorder ${stewards}` }).focus();
  await owner.keyboard.press('ArrowUp');
  const order = async () => {
    const names = await handles(owner).evaluateAll((all) => all.map((each) => each.getAttribute('aria-label')));
    return names.filter((name) => name?.endsWith(String(run)));
  };
  await expect.poll(order).toEqual([`Reorder ${stewards}`, `Reorder ${lamps}`]);

  // The role gives access to a private channel.
  await channel(owner, 'key-holders').click({ button: 'right' });
  await owner.getByRole('menuitem', { name: 'Permissions' }).click();
  const permissions = owner.getByRole('dialog', { name: 'Permissions' });
  // A permission that is set for everybody is saved along with it.
  const files = permissions.getByRole('radiogroup', { name: 'Attach files' });
  await files.getByRole('radio', { name: 'Deny' }).click();
  await permissions.getByRole('combobox', { name: 'Add a role or member' }).click();
  await owner.getByRole('option', { name: stewards }).click();
  const view = permissions.getByRole('radiogroup', { name: 'View channels' });
  await view.getByRole('radio', { name: 'Allow' }).click();
  await permissions.getByRole('button', { name: 'Save' }).click();
  await owner.getByText('Permissions saved').waitFor();
  await permissions.getByRole('radio', { name: '@everyone' }).click();
  await files.getByRole('radio', { name: 'Deny', checked: true }).waitFor();
  await permissions.getByRole('button', { name: 'Remove rule' }).waitFor();
  await permissions.getByRole('button', { name: 'Close' }).first().click();

  await channel(owner, 'key-holders').click();
  await owner.locator('header').getByRole('button', { name: 'More options' }).click();
  await owner.getByRole('menuitem', { name: 'Add members' }).click();
  const adding = owner.getByRole('dialog', { name: 'Add members to #key-holders' });
  await adding.getByRole('combobox', { name: 'Role to grant' }).click();
  await owner.getByRole('option', { name: stewards }).click();
  await adding.getByRole('searchbox').fill(member('sven').pubkey.slice(0, 16));
  await adding.getByRole('button', { name: /^Add / }).click();
  await adding.getByText('Added').waitFor();
  await owner.getByText('Channel keys sent').waitFor();
  await owner.keyboard.press('Escape');

  // A device checks for keys when it starts, and then every minute.
  await guest.reload();
  await channel(guest, 'key-holders').click({ timeout: KEYS_MS });
  await guest.getByText('it is on the hook behind the clouds').waitFor();
  await channel(guest, 'noticeboard').click({ button: 'right' });
  await guest.getByRole('menuitem', { name: 'Rename channel' }).waitFor();
  await guest.keyboard.press('Escape');

  // When the role is deleted, its permissions go too.
  await openRoles();
  for (const role of [stewards, lamps]) {
    await owner.getByRole('button', { name: new RegExp(`^${role}`) }).click();
    await owner.getByRole('button', { name: 'Delete role' }).click();
    await owner.getByRole('dialog').getByRole('button', { name: 'Delete role' }).click();
    await owner.getByRole('button', { name: 'Create role' }).waitFor();
  }
  await channel(guest, 'key-holders').waitFor({ state: 'detached' });
});
