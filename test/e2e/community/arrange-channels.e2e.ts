// Users who may manage channels sort them and decide who can read them.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMemberPages } from '../support/member-pages.ts';

/**
 * The tests below change the community itself: one reorders its channels, the other changes a
 * channel's access and adds a new channel.
 */
const { arrive } = openMemberPages({ inOwnCommunity: true });

/** The accessible names, without the part about unread messages. */
const channelsIn = (page: Page, category: string) =>
  page
    .getByRole('group', { name: category })
    .getByRole('link')
    .evaluateAll((rows) => rows.map((row) => row.querySelector('span')?.textContent));

test('a channel dragged or moved by keyboard to another position moves for all members', async () => {
  const [owner, lin] = await Promise.all([arrive('owner'), arrive('lin')]);
  // Matches only the start of the name, because a link's accessible name can go on after the
  // channel name, for example with unread messages.
  const link = (name: string) => owner.getByRole('link', { name: new RegExp(`^${name}`) });
  // Dragging only works once the rest of the page has loaded.
  await owner.getByText('New category').waitFor({ state: 'attached' });
  // Both positions are measured before the button goes down, since rows may shift during the drag.
  const from = (await link('noticeboard').boundingBox())!;
  const to = (await link('spare-parts').boundingBox())!;
  await owner.mouse.move(from.x + 40, from.y + from.height / 2);
  await owner.mouse.down();
  // A drag needs movement while the button is held. For a row 32 pixels high, the pointer goes
  // from 16 to 64 pixels below the row's top in three steps of 16.
  await owner.mouse.move(from.x + 50, from.y + from.height * 2, { steps: 3 });
  // Ends 2 pixels below the top edge of spare-parts, so the drop lands before that channel and not
  // after it.
  await owner.mouse.move(to.x + 50, to.y + 2, { steps: 5 });
  await owner.mouse.up();

  const order = ['build-logs', 'noticeboard', 'spare-parts', 'show-and-tell', 'workbench'];
  await expect.poll(() => channelsIn(owner, 'Workshop')).toEqual(order);
  await expect.poll(() => channelsIn(lin, 'Workshop')).toEqual(order);
  // Letting go over a link must not count as a click, which would open the channel and show its
  // heading.
  expect(await owner.getByRole('heading', { name: 'noticeboard' }).count()).toBe(0);

  // The shortcut moves the focused channel. It is second in the list now, so a single press brings
  // it to the top.
  await link('noticeboard').focus();
  await owner.keyboard.press('Alt+Shift+ArrowUp');
  await expect.poll(() => channelsIn(lin, 'Workshop').then(([first]) => first)).toBe('noticeboard');
  // Without Shift, the shortcut only opens the next channel.
  await owner.keyboard.press('Alt+ArrowDown');
  await owner.getByRole('textbox', { name: /^Message #/ }).waitFor();
  expect((await channelsIn(owner, 'Workshop'))[0]).toBe('noticeboard');
});

test('a channel can be made private and public again in the community settings', async () => {
  const [owner, lin] = await Promise.all([arrive('owner'), arrive('lin')]);
  // A locator is looked up again at each wait, so this one can follow the link as it disappears
  // and comes back.
  const seen = lin.getByRole('link', { name: /^pass-times/ });
  await owner.getByRole('button', { name: /Community menu/ }).click();
  await owner.getByRole('button', { name: 'Community settings' }).click();
  await owner.getByRole('button', { name: 'Channels', exact: true }).click();
  const openAccess = async (item: string) => {
    await owner.getByRole('button', { name: 'Actions for pass-times' }).click();
    await owner.getByRole('menuitem', { name: item }).click();
  };
  // Clicks twice: first the button in the settings, then the button of the same name in the alert
  // dialog that asks for confirmation.
  const press = async (action: string) => {
    await owner.getByRole('button', { name: action, exact: true }).click();
    await owner.getByRole('alertdialog').getByRole('button', { name: action }).click();
  };
  await openAccess('Make private…');
  await press('Make private');
  // Lin must lose the link before the channel becomes public again. Otherwise the last wait could
  // succeed on a link that had never gone away.
  await seen.waitFor({ state: 'detached' });
  await openAccess('Channel access');
  await press('Make public');
  await seen.waitFor();

  // Users follow the channels that they create.
  await owner.getByRole('button', { name: 'Add channel' }).last().click();
  await owner.getByRole('textbox', { name: 'Channel name' }).fill('tides');
  await owner.keyboard.press('Enter');
  await owner.getByRole('link', { name: /^tides/ }).waitFor();
});
