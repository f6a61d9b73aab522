// Joining a community that requires an application.
import { once } from 'node:events';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { WebSocket } from 'ws';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import {
  applicationRecordId,
  buildApplyRumor,
  decisionRecordId,
  giftWrapApplyPayload,
} from '#src/community/admin/apply/apply-records.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { everythingStored } from '../support/everything-stored.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { enterKey } from '../support/steps.ts';

const { arrive, openPage } = openMemberPages();

/** A new user opens the build whose settings name the application form. */
async function knock(): Promise<Page> {
  // Each call makes a page with a fresh key, so two calls give two independent applicants.
  const page = await openPage();
  await page.goto(inject('network').appWithForm!);
  await page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).click();
  await enterKey(page, nsecEncode(generateSecretKey()));
  await page.getByRole('heading', { name: 'Application' }).waitFor();
  return page;
}

/**
 * The label, the option and the free text field must match the form that the owner saves in the
 * test below. The tool is typed as an own answer, which only the option 'Something else' offers.
 */
async function answer(page: Page, height: string, tool: string): Promise<void> {
  await page.getByLabel('How do you feel about heights?').fill(height);
  await page.getByRole('radiogroup', { name: 'What do you bring?' }).getByText('Something else').click();
  await page.getByRole('textbox', { name: 'Your answer' }).fill(tool);
  // The rules must have been shown before they can be accepted.
  await page.getByRole('checkbox').click();
  await page.getByRole('dialog', { name: 'Rules' }).getByText('Nobody climbs the mast').waitFor();
  await page.getByRole('button', { name: 'I accept' }).click();
  await page.getByRole('button', { name: 'Send' }).click();
  // The form is gone, and its successor gets the focus.
  await page.getByRole('heading', { name: 'Application sent' }).and(page.locator(':focus')).waitFor();
}

/**
 * Finds an application in the stored text of the page and captures the applicant's public key (64
 * hex digits) and the application's id. It relies on the sender being directly followed by "d" in
 * the stored JSON.
 */
const SENT_APPLICATION = new RegExp(`"sender":"([0-9a-f]{64})","d":"${applicationRecordId('')}([0-9a-f]+)"`);

/** An approval such as a stranger could send. */
async function forgeApproval(newcomer: Page): Promise<void> {
  // The first element, the whole match, is skipped. If the page hasn't stored its application yet,
  // there is no match and this throws, so the function must be called after the application was
  // sent.
  const [, applicant, applicationId] = SENT_APPLICATION.exec(await everythingStored(newcomer))!;
  const { pubkey, secretKey } = memberNamed('farid');
  // The approval refers to the real application and has the usual form. What is wrong is its
  // author: farid, who signs with his own key and names himself as the inviter.
  const approval = buildApplyRumor(pubkey, decisionRecordId(applicationId!), { verdict: 'approve', inviter: pubkey });
  const wrap = await giftWrapApplyPayload(approval, applicant as Pubkey, new SecretKeySigner(secretKey));
  const socket = new WebSocket(inject('network').relays[0]!);
  // A socket can't send before it is open.
  await once(socket, 'open');
  socket.send(JSON.stringify(['EVENT', wrap]));
  // The socket stays open until the relay has sent a message, so that the event isn't cut off by
  // closing too early.
  await once(socket, 'message');
  socket.close();
}

test('an applicant fills in the owner’s form, and can join only after the staff have approved', async () => {
  const owner = await arrive('owner');
  await owner.getByRole('button', { name: /Community menu/ }).click();
  await owner.getByRole('button', { name: 'Community settings' }).click();
  await owner.getByRole('button', { name: 'Joining' }).click();
  await owner.getByRole('button', { name: 'Questions' }).click();
  // An earlier attempt may have left its question.
  const remove = owner.getByRole('listitem').getByRole('button', { name: 'Delete' });
  // count() doesn't wait. Without this line, the loop could see an empty list that is still
  // loading and remove nothing.
  await remove.first().waitFor();
  // Deletes from the end until one question is left. The new one is then always number 2, as the
  // error message below expects.
  while ((await remove.count()) > 1) await remove.last().click();
  // Has to be exact, because 'Question' is also a part of the tab's name, 'Questions'.
  await owner.getByRole('button', { name: 'Question', exact: true }).click();
  // Saved without a text on purpose, to see that the form is refused and the faulty question is
  // named.
  await owner.getByRole('button', { name: 'Save' }).click();
  await owner.getByRole('alert').getByText('Question 2 has no text').waitFor();
  await owner.getByRole('textbox', { name: 'Question text' }).fill('What do you bring?');
  await owner.getByRole('radiogroup', { name: 'Answer type' }).getByText('Choice').click();
  await owner.getByRole('textbox', { name: 'Option 1' }).fill('A ladder');
  await owner.getByRole('button', { name: 'Option', exact: true }).click();
  await owner.getByRole('textbox', { name: 'Option 2' }).fill('Something else');
  // The last of these buttons belongs to the second option. It adds the text field that answer()
  // fills in.
  await owner.getByRole('button', { name: 'Own answer' }).last().click();
  await owner.getByRole('button', { name: 'Save' }).click();
  await owner.getByText('Saved', { exact: true }).waitFor();

  // The applicants arrive only after the form was saved, so both get the new question.
  const [newcomer, other] = [await knock(), await knock()];
  // The owner finds each application by its text, and the time keeps it apart from those of
  // earlier attempts.
  const [feeling, offer] = [`I like to look down ${Date.now()}`, `BUY ${Date.now()} CHEAP MASTS`];
  await answer(newcomer, feeling, 'A spirit level');
  await answer(other, offer, 'An offer');

  await forgeApproval(newcomer);
  // The reload makes the page read its state again while the forged approval is on the relay. It
  // must still show the application as sent.
  await newcomer.reload();
  await newcomer.getByRole('heading', { name: 'Application sent' }).waitFor();

  await owner.getByRole('button', { name: /Community menu/ }).click();
  await owner.getByRole('button', { name: 'Moderation' }).click();
  await owner.getByRole('button', { name: feeling }).click();
  await owner.getByText('A spirit level').waitFor();
  await owner.getByRole('button', { name: 'Approve' }).click();
  // The newcomer's page isn't reloaded here: the approval alone must take it into the chat, where
  // a message by somebody else is readable too.
  await newcomer.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  await newcomer.getByText('Ours only reaches the stairs.').first().waitFor();

  await owner.getByRole('button', { name: offer }).click();
  await owner.getByRole('button', { name: 'Decline' }).click();
  // The button that opens this dialog and the one that confirms it are both called 'Decline', so
  // the second is looked up inside the dialog.
  const dialog = owner.getByRole('dialog', { name: 'Decline application' });
  await dialog.getByText('Breaks the rules').click();
  await dialog.getByRole('textbox', { name: 'Comment' }).fill('We have a mast.');
  await dialog.getByRole('button', { name: 'Decline' }).click();
  await other.getByRole('heading', { name: 'Application declined' }).waitFor();
  await other.getByText('We have a mast.').waitFor();
  // Checked once the refusal is on display; before that, a missing composer would prove nothing.
  expect(await other.getByRole('textbox', { name: 'Message #Chat' }).count()).toBe(0);

  // Members who leave aren't let in again by their old approval.
  await newcomer.getByRole('button', { name: 'Community menu' }).click();
  await newcomer.getByRole('button', { name: 'Leave community' }).click();
  await newcomer.getByRole('alertdialog').getByRole('button', { name: 'Leave' }).click();
  await newcomer.getByText('You have left the community.').waitFor();
  await newcomer.getByRole('button', { name: 'Join', exact: true }).click();
  await newcomer.getByRole('heading', { name: 'Application' }).waitFor();
});
