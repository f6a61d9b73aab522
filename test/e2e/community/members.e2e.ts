// Staff search the member list, remove members and read reports.
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMemberPages } from '../support/member-pages.ts';
import { mainChat } from '../support/steps.ts';

const { arrive } = openMemberPages({ inOwnCommunity: true, isClosed: true });

/**
 * Ends in the member view of the moderation pages. The last search is limited to their navigation,
 * since a button with this name may also exist elsewhere on the page.
 */
async function openMembers(page: Page): Promise<void> {
  await page.getByRole('button', { name: /Community menu/ }).click();
  await page.getByRole('button', { name: 'Moderation' }).click();
  await page.getByRole('navigation', { name: 'Moderation views' }).getByRole('button', { name: 'Members' }).click();
}

/**
 * Playwright accepts a part of the name, so 'Mateo' is enough. It has to fit exactly one checkbox,
 * or the click fails.
 */
const choose = (page: Page, name: string) => page.getByRole('checkbox', { name: `Select ${name}` }).click();

/** Fills in a report. The caller submits it. */
async function writeReport(page: Page, reported: Locator, details: string): Promise<Locator> {
  // Works for a message as well as for an entry in the member list, since both offer the report in
  // their context menu.
  await reported.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Moderation' }).click();
  await page.getByRole('menuitem', { name: /^Report/ }).click();
  const dialog = page.getByRole('dialog', { name: /^Report/ });
  await dialog.getByRole('combobox', { name: 'Reason' }).click();
  await page.getByRole('option', { name: 'Something else' }).click();
  await dialog.getByRole('textbox', { name: 'Details' }).fill(details);
  // Returned without a click, so that a test can keep a finished report open while other things
  // happen.
  return dialog.getByRole('button', { name: 'Report' });
}

test('only staff can read reports, also those sent before and during a ban', async () => {
  const [owner, greta] = await Promise.all([arrive('owner'), arrive('greta')]);
  const message = (text: string) => greta.getByRole('article').filter({ hasText: text }).last();
  // Menus get more items while the page is still loading. That moves a submenu's row away from the pointer, and closes
  // the submenu.
  await message('Ours only reaches the stairs').click({ button: 'right' });
  // Waits for this item, then closes the menu. writeReport opens it again when the page has got
  // far enough to show its items.
  await greta.getByRole('menuitem', { name: 'Select messages' }).waitFor();
  await greta.keyboard.press('Escape');
  // The inner await gives the submit button, the outer one waits for its click.
  await (await writeReport(greta, message('Ours only reaches the stairs'), 'He promised a longer one.')).click();
  await greta.getByText('Report sent').waitFor();
  // The same name also appears beside messages. The complementary region limits the search to the
  // side list, so this report is about a member and not about a message.
  const inMemberList = greta.getByRole('complementary').getByText('Sven Aas');
  await (await writeReport(greta, inMemberList, 'He answers in riddles.')).click();
  // The notice of the first report may still be visible, so the closed dialog is taken as the sign
  // that this one was sent.
  await greta.getByRole('dialog').waitFor({ state: 'detached' });

  // A ban changes the keys. This report is written before the ban, and sent while some members don't have the new keys
  // yet.
  const send = await writeReport(greta, message('I sanded the handle'), 'It still bites.');
  // The reported message is deleted in the meantime.
  await owner.getByRole('article').filter({ hasText: 'I sanded the handle' }).last().click({ button: 'right' });
  await owner.getByRole('menuitem', { name: 'Moderation' }).click();
  await owner.getByRole('menuitem', { name: 'Delete message' }).click();
  await owner.getByRole('button', { name: 'Delete', exact: true }).click();
  // Greta's page has now dropped the message, while her report about it is still open.
  await greta.getByText('I sanded the handle').waitFor({ state: 'detached' });
  await openMembers(owner);
  await choose(owner, 'Mateo');
  // The number in the label is the count of selected members, so this also checks the selection.
  await owner.getByRole('button', { name: 'Ban (1)' }).click();
  await owner.getByRole('dialog').getByRole('button', { name: 'Ban member' }).click();
  await owner.getByText('Member banned').waitFor();
  // Clicked as soon as the owner sees the notice, to send the report close to the change of keys.
  await send.click();
  await send.waitFor({ state: 'detached' });

  // Replaces the last part of the address: one that ends in 'abc/main' then ends in 'abc/reports'.
  const reports = mainChat().replace(/[^/]+$/, 'reports');
  await Promise.all([owner.goto(reports), greta.goto(reports)]);
  const report = owner.getByRole('listitem').filter({ hasText: 'He promised a longer one.' }).first();
  // The report must quote the message, though greta typed only the details.
  await report.getByText('Ours only reaches the stairs').waitFor();
  await report.getByText(/Reported by Greta Holm/).waitFor();
  await owner.getByText('It still bites.').waitFor();
  await owner.getByText('He answers in riddles.').waitFor();
  // Awaited before the count below, which doesn't wait and would also be 0 on a page that is still
  // loading.
  await greta.getByText("You don't have permission to see this.").waitFor();
  expect(await greta.getByText('He promised a longer one.').count()).toBe(0);
});

test('staff can search members, kick or ban several of them at once, and unban a member', async () => {
  const [owner, lin] = await Promise.all([arrive('owner'), arrive('lin')]);
  await openMembers(owner);
  // The member list beside the conversation has a search field too.
  const search = owner.getByRole('region', { name: 'Moderation views' }).getByRole('searchbox');
  // Lower case on purpose: 'aas' must find 'Sven Aas'. Checking that Lin disappears and Sven stays
  // shows that the list is really filtered.
  await search.fill('aas');
  await owner.getByRole('checkbox', { name: 'Select Lin' }).waitFor({ state: 'detached' });
  await owner.getByRole('checkbox', { name: 'Select Sven Aas' }).waitFor();
  // Lin has to be in the list again before she can be selected.
  await search.fill('');

  await choose(owner, 'Lin');
  await choose(owner, 'Sven Aas');
  // Opens the confirmation. In the list below, the confirming click comes last, so both waits are
  // already running when it happens.
  await owner.getByRole('button', { name: 'Kick (2)' }).click();
  // Both notices disappear after a few seconds.
  await Promise.all([
    owner.getByText('Kicked 2 members').waitFor(),
    lin.getByText('You can rejoin with a new invite').waitFor(),
    owner.getByRole('button', { name: 'Kick 2 members' }).click(),
  ]);
  // Unlike the notices, this text is expected to stay on the removed member's page.
  await lin.getByText('A moderator removed you from the community.').waitFor();
  // She can still reach her own account, settings and messages.
  await lin.getByRole('button', { name: 'Lin', exact: true }).click();
  await lin.getByRole('menuitem', { name: 'Log out' }).waitFor();
  // Closes the account menu, so that it doesn't cover the button clicked next.
  await lin.keyboard.press('Escape');
  await lin.getByRole('button', { name: 'Settings' }).click();
  await lin.getByRole('dialog', { name: 'Settings' }).waitFor();
  await lin.getByRole('link', { name: 'Direct messages' }).click();
  await lin.getByRole('heading', { name: 'Messages' }).first().waitFor();

  await choose(owner, 'Jules Fontaine');
  await choose(owner, 'Amara Obi');
  await owner.getByRole('button', { name: 'Ban (2)' }).click();
  await owner.getByRole('button', { name: 'Ban 2 members' }).click();
  await owner.getByText('Banned 2 members').waitFor();
  await owner.getByRole('button', { name: 'Banned', exact: true }).click();
  // Other lists on the page have items too. Those with an 'Unban' button are the banned members.
  const banned = owner.getByRole('listitem').filter({ has: owner.getByRole('button', { name: 'Unban' }) });
  await banned.filter({ hasText: 'Jules Fontaine' }).getByRole('button', { name: 'Unban' }).click();
  await banned.filter({ hasText: 'Jules Fontaine' }).waitFor({ state: 'detached' });
  // Amara was banned in the same action and must still be listed, so unbanning affects one member
  // and not the whole group.
  await banned.filter({ hasText: 'Amara Obi' }).waitFor();
});
