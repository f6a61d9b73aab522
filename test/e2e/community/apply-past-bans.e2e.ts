// A user applies while the community's keys change.
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { inject, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { buildApplyFormEvent } from '#src/community/admin/apply/apply-form.ts';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import { applyKey } from '../../network/seed-community.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';
import { openLogin, enterKey } from '../support/steps.ts';

const { arrive, openPage, relayUrl } = openMemberPages({ inOwnCommunity: true, isClosed: true, hasForm: true });

test('an applicant approved before a ban can join after it, even if the banned member forges the form', async () => {
  const newcomer = await openPage();
  await openLogin(newcomer);
  // A key generated on the spot belongs to nobody in the community, so the page must ask for an
  // application.
  await enterKey(newcomer, nsecEncode(generateSecretKey()));
  await newcomer.getByLabel('How do you feel about heights?').fill('I like to look down');
  await newcomer.getByRole('checkbox').click();
  await newcomer.getByRole('button', { name: 'I accept' }).click();
  await newcomer.getByRole('button', { name: 'Send' }).click();
  await newcomer.getByRole('heading', { name: 'Application sent' }).waitFor();
  // Leaves the app, so that this page sees neither the approval nor the change of keys as it
  // happens. It must catch up with both when it returns.
  await newcomer.goto('about:blank');

  const owner = await arrive('owner');
  await owner.getByRole('button', { name: /Community menu/ }).click();
  await owner.getByRole('button', { name: 'Moderation' }).click();
  // The list is searched by the applicant's answer, which is why the text above must be the same.
  await owner.getByRole('button', { name: 'I like to look down' }).click();
  await owner.getByRole('button', { name: 'Approve' }).click();
  // The approval has to be complete before the ban starts, because it must come from before the
  // keys change.
  await owner.getByText(/^Approved · /).waitFor();
  const views = owner.getByRole('navigation', { name: 'Moderation views' });
  await views.getByRole('button', { name: 'Members' }).click();
  await owner.getByRole('checkbox', { name: 'Select Mateo' }).click();
  // The number is the count of selected members, so this also checks that just one is selected.
  await owner.getByRole('button', { name: 'Ban (1)' }).click();
  await owner.getByRole('dialog').getByRole('button', { name: 'Ban member' }).click();
  await owner.getByText('Member banned').waitFor();

  const { communityId } = inject('network');
  // A form like the default one, except that movedTo points to an ordinary member's public key.
  const elsewhere = { ...defaultApplyForm(communityId, [relayUrl()]), movedTo: memberNamed('farid').pubkey };
  // Dated 30 seconds ahead, so the forgery is the newest form by its timestamp. Picking the form
  // by date alone would follow it.
  await publish(relayUrl(), await buildApplyFormEvent(elsewhere, applyKey(), undefined, nowSeconds() + 30));
  await newcomer.goto(inject('network').app);
  // The composer of the main chat is shown to members, so its appearance proves that the old
  // approval still led into the community.
  await newcomer.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
});
