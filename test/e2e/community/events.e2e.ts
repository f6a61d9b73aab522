// Two members in different time zones plan an event.
import type { Page } from 'playwright-core';
import { beforeEach, expect, test } from 'vitest';
import { startRemoteSigner, type RemoteSigner } from '../../network/remote-signer.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { DESK, openMemberPages } from '../support/member-pages.ts';
import { signIn } from '../support/steps.ts';

const { arrive, openPage, relayUrl } = openMemberPages({ inOwnCommunity: true });
let signer: RemoteSigner;
beforeEach(() => {
  // Each test gets a signer of its own, so a scripted refusal can't carry over into the next one.
  // It holds the owner's key, and the page only gets its link.
  signer = startRemoteSigner([relayUrl()], memberNamed('owner').secretKey);
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test, even if the
  // test failed.
  return () => signer.close();
});

/** The event's row in the list above the conversation. */
const eventRow = (page: Page, title: string) =>
  page.getByRole('region', { name: 'Events' }).getByRole('listitem').filter({ hasText: title });

/**
 * Picks a time, and the following day if asked, in the picker that the field's button opens.
 * Without `isNextDay` the day stays as it was, which the later edit relies on.
 */
async function chooseTime(page: Page, field: string, time: string, isNextDay = false): Promise<void> {
  await page.getByRole('button', { name: field, exact: true }).click();
  if (isNextDay) {
    // The keys reach the calendar only because opening the picker puts the focus on the selected
    // day.
    await page.keyboard.press('ArrowRight');
    await page.keyboard.press('Enter');
  }
  // Exact, because one time can be part of another: '1:30 PM' is also in '11:30 PM'.
  await page.getByRole('option', { name: time, exact: true }).click();
  await page.getByRole('button', { name: 'Set' }).click();
}

test('an event shows local times in Panama and Tokyo, and can be sent again after a refused signature', async () => {
  // Neither time zone has daylight saving time.
  const owner = await openPage({ ...DESK, timezoneId: 'America/Panama' });
  const [farid] = await Promise.all([
    arrive('farid', { ...DESK, timezoneId: 'Asia/Tokyo' }),
    signIn(owner, signer.link),
  ]);
  await owner.locator('header').getByRole('button', { name: 'More options' }).click();
  await owner.getByRole('menuitem', { name: 'Schedule an event' }).click();
  const dialog = owner.getByRole('dialog');
  await dialog.getByRole('textbox', { name: 'What' }).fill('Bell ringing');
  // An event today could already be over in one of the two time zones.
  await chooseTime(owner, 'When', '6:30 PM', true);
  // The refusal stays in force until `script` is called without arguments. It must be lifted
  // before the second attempt.
  signer.script({ refuse: 'Not before breakfast' });
  await dialog.getByRole('button', { name: 'Create event' }).click();
  await dialog.getByRole('alert').filter({ hasText: 'Not before breakfast' }).waitFor();
  signer.script();
  // The dialog stayed open with its content, so the same event is sent again without filling in
  // anything.
  await dialog.getByRole('button', { name: 'Create event' }).click();
  await dialog.waitFor({ state: 'detached' });

  const card = farid.getByRole('article').getByRole('group', { name: 'Bell ringing' });
  // Panama is at UTC−5 and Tokyo at UTC+9, 14 hours apart: 6:30 PM becomes 8:30 AM on the next
  // day. No end was chosen, so the event lasts one hour. `\s` also matches the narrow space that
  // some browsers put before AM and PM.
  await card.getByText(/8:30\sAM – 9:30\sAM/).waitFor();
  await card.getByRole('button', { name: 'Going' }).click();
  await owner.getByRole('button', { name: 'Show events' }).click();
  await eventRow(owner, 'Bell ringing')
    .getByText(/6:30\sPM – 7:30\sPM/)
    .waitFor();
  await eventRow(owner, 'Bell ringing').getByRole('button', { name: 'RSVP' }).click();
  // `dialog` means whichever dialog is open at the moment, here the one with the answers. Farid's
  // answer has reached the owner.
  await dialog.getByText('1 going').waitFor();
  await owner.keyboard.press('Escape');

  await eventRow(owner, 'Bell ringing').getByRole('button', { name: 'Edit event' }).click();
  // Only the start changes, and the length of one hour is kept: 8:00 PM to 9:00 PM in Panama is
  // 10:00 AM to 11:00 AM in Tokyo.
  await chooseTime(owner, 'When', '8:00 PM');
  await dialog.getByRole('button', { name: 'Save changes' }).click();
  await farid.getByRole('button', { name: 'Show events' }).click();
  await eventRow(farid, 'Bell ringing')
    .getByText(/10:00\sAM – 11:00\sAM/)
    .waitFor();
  // An edit must change the existing event. A second row or card would mean that it was added as a
  // new one.
  expect([await eventRow(farid, 'Bell ringing').count(), await card.count()]).toEqual([1, 1]);
  // Farid is not the owner and gets no controls for managing events. His row has been loaded by
  // now, so the count isn't taken too early.
  expect(await farid.getByRole('button', { name: /^(Edit|Delete|New) event$/ }).count()).toBe(0);
  await eventRow(farid, 'Bell ringing').getByRole('button', { name: 'RSVP' }).click();
  // The answer he gave before the edit still counts afterwards.
  await farid.getByRole('dialog').getByRole('button', { name: 'Going', pressed: true }).waitFor();
});
