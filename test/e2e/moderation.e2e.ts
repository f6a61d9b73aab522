// What staff do to members, where the members stand.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMemberPages } from './member-pages.ts';

const { arrive } = openMemberPages();

/**
 * Starts from the person's name on their newest message, so that person must have written
 * something in the open channel. The pattern /^Farid/ still fits after the nickname has become
 * "Farid the patient".
 */
async function choose(page: Page, person: RegExp, action: string): Promise<void> {
  await page.getByRole('article').getByRole('button', { name: person }).last().click();
  await page.getByRole('button', { name: 'More actions' }).click();
  await page.getByRole('menuitem', { name: 'Moderation' }).click();
  await page.getByRole('menuitem', { name: action }).click();
}

test('the owner names and silences a member, who reads until when, and writes again when that is taken back', async () => {
  const [owner, farid] = await Promise.all([arrive('owner'), arrive('farid')]);
  await choose(owner, /^Farid/, 'Change nickname');
  await owner.getByRole('textbox', { name: 'Nickname' }).fill('Farid the patient');
  await owner.keyboard.press('Enter');
  // Farid's page isn't reloaded, so the new name has to reach it while it is open.
  await farid.getByRole('article').getByRole('button', { name: 'Farid the patient' }).first().waitFor();

  await choose(owner, /^Farid/, 'Time out');
  const dialog = owner.getByRole('dialog', { name: 'Time out member' });
  await dialog.getByText('1 hour').click();
  await dialog.getByRole('button', { name: 'Time out' }).click();
  // An open dialog would cover the messages that the next choice clicks on.
  await dialog.waitFor({ state: 'detached' });
  await farid.getByText(/timed out/i).waitFor();
  await choose(owner, /^Farid/, 'Remove timeout');
  // Writing works again only once the timeout is gone, and the owner's page then proves that the
  // message really went out.
  await farid.getByRole('textbox', { name: 'Message #Chat' }).fill('Thank you');
  await farid.getByRole('textbox', { name: 'Message #Chat' }).press('Enter');
  await owner.getByRole('article').filter({ hasText: 'Thank you' }).waitFor();
  expect(await owner.getByRole('dialog').count()).toBe(0);
});
