// The community page: who is online, and the shortcut that leads everywhere.
import { expect, test } from 'vitest';
import { openMemberPages, PHONE } from '../support/member-pages.ts';

const { arrive } = openMemberPages();

test('the member list shows online members first and can be searched', async () => {
  // Lin's page is opened only so that she is online. The test doesn't use it further.
  const [alice] = await Promise.all([arrive('alice'), arrive('lin')]);
  const list = alice.getByRole('complementary', { name: 'Members' });
  await list.getByRole('button', { name: /^Online ·/ }).waitFor();
  await list.getByRole('button', { name: 'Online Lin' }).waitFor();
  await list.getByRole('searchbox').fill('@jul');
  // Waits until the search has narrowed the list to one member, so that the click below doesn't
  // hit a list that is still changing.
  await expect.poll(() => list.getByRole('button', { name: /^Manage/ }).count()).toBe(1);
  // With `force`, Playwright skips its checks that the button can be clicked, such as whether
  // something else covers it.
  await list.getByRole('button', { name: 'Manage Jules Fontaine' }).click({ force: true });
  await alice.getByRole('menuitem', { name: 'Mention' }).click();
  await expect.poll(() => alice.getByRole('textbox', { name: 'Message #Chat' }).inputValue()).toContain('Jules');
  await alice.getByRole('button', { name: 'More options' }).first().click();
  await alice.getByRole('menuitem', { name: 'Hide members' }).click();
  await list.waitFor({ state: 'detached' });
});

test('the shortcut Ctrl+K finds channels, messages and settings', async () => {
  const page = await arrive('greta');
  const field = page.getByRole('combobox', { name: 'Where would you like to go?' });
  // Waits for the option before pressing Enter, which would otherwise act on results for an
  // incomplete search. Waiting for the field to go away keeps the next shortcut from reaching a
  // closing dialog.
  const goTo = async (text: string, option: RegExp) => {
    await page.keyboard.press('Control+k');
    await field.fill(text);
    await page.getByRole('option', { name: option }).first().waitFor();
    await page.keyboard.press('Enter');
    await field.waitFor({ state: 'detached' });
  };
  await goTo('antennas', /^antennas/);
  const title = page.getByRole('heading', { name: 'antennas', level: 1 });
  // The heading must be seen first. Otherwise the wait for its removal could succeed before the
  // channel had even opened.
  await title.waitFor();
  await page.keyboard.press('Alt+ArrowDown');
  await title.waitFor({ state: 'detached' });
  // This text is part of a message and not a channel name, so the choice must lead to the message
  // itself.
  await goTo('long cable', /long cable/);
  await page.getByRole('article').filter({ hasText: 'I bring the long cable' }).waitFor();
  // The word typed here differs from the label of the option that it has to find.
  await goTo('preferences', /Settings/);
  await page.getByRole('dialog', { name: 'Settings' }).waitFor();
});

test('on a phone the member list opens as a sheet, which closes after a mention is chosen', async () => {
  const page = await arrive('greta', PHONE);
  const sheet = page.getByRole('dialog', { name: 'Members' });
  // Waits for a member's button, because the sheet can open before its list is filled.
  const openSheet = async () => {
    await page.getByRole('button', { name: 'More options' }).first().tap();
    await page.getByRole('menuitem', { name: 'Members' }).tap();
    await sheet.getByRole('button', { name: 'Alice', exact: true }).waitFor();
  };
  await openSheet();
  await sheet.getByRole('button', { name: 'Alice', exact: true }).tap();
  // The mention is chosen in the profile, which opens from the sheet. Both must close to make room
  // for the message field.
  await page.getByRole('dialog', { name: 'Profile' }).getByRole('button', { name: 'Mention' }).tap();
  await sheet.waitFor({ state: 'detached' });
  await expect.poll(() => page.getByRole('textbox', { name: 'Message #Chat' }).inputValue()).toContain('Alice');
  // Opens the sheet a second time to show that the mention hasn't left it stuck, and that its own
  // button closes it too.
  await openSheet();
  await sheet.getByRole('button', { name: 'Close members' }).tap();
  await sheet.waitFor({ state: 'detached' });
});
