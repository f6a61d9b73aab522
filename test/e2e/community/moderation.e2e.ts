// Moderation from a member's menu in the conversation.
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { wrapReport } from '#src/community/moderation/reports/seal-report.ts';
import { startRemoteSigner } from '../../network/remote-signer.ts';
import { seededCommunity } from '../../network/seed-community.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';
import { followTopic, mainChat, signIn } from '../support/steps.ts';

const { arrive, openPage, relayUrl } = openMemberPages({ inOwnCommunity: true });

/**
 * Uses the newest message with a matching author button. The person is a pattern because names
 * change during a test: /^Farid/ still fits after he has become 'Farid the patient'.
 */
async function choose(page: Page, person: RegExp, action: string): Promise<void> {
  await page.getByRole('article').getByRole('button', { name: person }).last().click();
  await page.getByRole('button', { name: 'More actions' }).click();
  await page.getByRole('menuitem', { name: 'Moderation' }).click();
  await page.getByRole('menuitem', { name: action }).click();
}

test('the owner can change a member’s nickname, time the member out and remove the timeout', async () => {
  const [owner, farid] = await Promise.all([arrive('owner'), arrive('farid')]);
  await choose(owner, /^Farid/, 'Change nickname');
  await owner.getByRole('textbox', { name: 'Nickname' }).fill('Farid the patient');
  await owner.keyboard.press('Enter');
  // Checked on farid's own page, so the nickname must have been published and not just changed in
  // the owner's view.
  await farid.getByRole('article').getByRole('button', { name: 'Farid the patient' }).first().waitFor();

  await choose(owner, /^Farid/, 'Time out');
  const dialog = owner.getByRole('dialog', { name: 'Time out member' });
  await dialog.getByText('1 hour').click();
  await dialog.getByRole('button', { name: 'Time out' }).click();
  // The next menu is opened after the dialog has gone, as it would otherwise be in the way.
  await dialog.waitFor({ state: 'detached' });
  await farid.getByText(/timed out/i).waitFor();
  await choose(owner, /^Farid/, 'Remove timeout');
  // fill waits until the field can be edited, so no separate wait for the end of the timeout is
  // needed.
  await farid.getByRole('textbox', { name: 'Message #Chat' }).fill('Thank you');
  await farid.getByRole('textbox', { name: 'Message #Chat' }).press('Enter');
  // Arrival on the owner's page proves that the message was accepted, not merely typed.
  await owner.getByRole('article').filter({ hasText: 'Thank you' }).waitFor();
  expect(await owner.getByRole('dialog').count()).toBe(0);
});

test('an action that is signed after its dialog was closed shows a notice, and closes no other dialog', async () => {
  // The owner signs in through a remote signer that holds the key outside the page. This lets the
  // test decide how long a signature takes.
  const signer = startRemoteSigner([relayUrl()], memberNamed('owner').secretKey);
  const owner = await openPage();
  await signIn(owner, signer.link);
  await choose(owner, /^Farid/, 'Time out');
  // Set after signing in, so that only later signatures are delayed. Five seconds are meant to
  // cover the steps up to the half-written nickname.
  signer.script({ delayMs: 5_000 });
  await owner.getByRole('dialog').getByRole('button', { name: 'Time out' }).click();
  // Cancels while the signature is still pending. The action is already under way and is completed
  // anyway.
  await owner.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await choose(owner, /^Bob/, 'Change nickname');
  // Left unsent, so that there is an open dialog with text in it when the delayed signature
  // arrives.
  await owner.getByRole('textbox', { name: 'Nickname' }).fill('Bob the b');
  await owner.getByText('Member timed out').waitFor();
  // If the late result had closed the dialog, there would be no field to read. If it had reset the
  // dialog, the text would be different.
  expect(await owner.getByRole('textbox', { name: 'Nickname' }).inputValue()).toBe('Bob the b');
  await signer.close();
});

test('a channel that the owner creates, moves, renames and deletes changes for all members', async () => {
  const [owner, lin] = await Promise.all([arrive('owner'), arrive('lin')]);
  // Matches the beginning of the link's name, whatever follows it. After the renaming, 'found'
  // therefore can't match 'lost-and-found'. The name goes into the pattern unescaped, so it must
  // not contain special characters.
  const channel = (page: Page, name: string) => page.getByRole('link', { name: new RegExp(`^${name}`) });
  // Opens the channel's context menu for the owner and clicks the items in the given order. A
  // submenu takes two: 'Move to category', then 'Workshop'.
  const inMenu = async (name: string, ...items: string[]) => {
    await channel(owner, name).click({ button: 'right' });
    for (const item of items) await owner.getByRole('menuitem', { name: item, exact: true }).click();
  };
  await owner.getByRole('button', { name: 'Add channel' }).click();
  await owner.getByRole('textbox', { name: 'Channel name' }).fill('lost-and-found');
  await owner.keyboard.press('Enter');
  await owner.getByRole('heading', { name: 'lost-and-found' }).waitFor();
  await followTopic(lin, 'lost-and-found');
  await inMenu('lost-and-found', 'Move to category', 'Workshop');
  // Searched inside the group on lin's page, so the move itself must have reached her and not just
  // the channel.
  await lin.getByRole('group', { name: 'Workshop' }).getByRole('link', { name: 'lost-and-found' }).waitFor();
  await inMenu('lost-and-found', 'Rename channel');
  await owner.getByRole('textbox', { name: 'Channel name' }).fill('found');
  await owner.keyboard.press('Enter');
  await channel(lin, 'found').waitFor();
  await inMenu('found', 'Delete channel');
  await owner.getByRole('dialog').getByRole('button', { name: 'Delete channel' }).click();
  // Lin saw this channel under its new name before, so its disappearance is the effect of the
  // deletion.
  await channel(lin, 'found').waitFor({ state: 'detached' });
  await lin.getByRole('link', { name: /^noticeboard/ }).click({ button: 'right' });
  // Shows that lin's menu is open. The count on the next line doesn't wait, and would be 0 for a
  // closed menu too.
  await lin.getByRole('menuitem', { name: 'Copy link' }).waitFor();
  expect(await lin.getByRole('menuitem', { name: 'Rename channel' }).count()).toBe(0);
});

test('an invite link created with a label works until it is revoked', async () => {
  const owner = await arrive('owner');
  await owner.getByRole('button', { name: 'Invite', exact: true }).click();
  const dialog = owner.getByRole('dialog', { name: 'Invite people' });
  await dialog.getByRole('button', { name: 'Link options' }).click();
  // The time makes the label unique, so the row to revoke can be found by it later.
  const label = `For the tower ${Date.now()}`;
  await dialog.getByRole('textbox', { name: 'Invite label' }).fill(label);
  await dialog.getByRole('button', { name: 'Create a new link with these options' }).click();
  await owner.getByText('Invite link copied').waitFor();
  // Read after the notice, because before it the clipboard may not hold the link yet.
  const url = await owner.evaluate(() => navigator.clipboard.readText());
  await owner.keyboard.press('Escape');

  // This page never signs in. Seeing the community's name proves that the link works before it is
  // revoked.
  const stranger = await openPage();
  await stranger.goto(url);
  await stranger
    .getByRole('heading', { name: /Ostrel/ })
    .first()
    .waitFor();
  await owner.getByRole('button', { name: /Community menu/ }).click();
  await owner.getByRole('button', { name: 'Moderation' }).click();
  await owner.getByRole('button', { name: 'Invite links' }).click();
  const row = owner.getByRole('listitem').filter({ hasText: `Label: ${label}` });
  await row.getByRole('button', { name: 'Revoke' }).click();
  await owner.getByText('Invite link revoked').waitFor();
  // The page still shows what it loaded before, so it has to follow the link again.
  await stranger.reload();
  await stranger
    .getByText(/revoked|no longer/i)
    .first()
    .waitFor();
});

test('a report quotes a message only if it reports the author, and is found behind many empty ones', async () => {
  const owner = await arrive('owner');
  const quoted = owner.locator('[data-event-id]', { hasText: 'Ours only reaches the stairs' }).first();
  // The id is taken from the page, so the reports below refer to a message that the owner can
  // really see.
  const eventId = (await quoted.getAttribute('data-event-id'))!;
  const greta = memberNamed('greta');
  const reporter = { pubkey: greta.pubkey, signer: new SecretKeySigner(greta.secretKey) };
  const controlPk = seededCommunity([]).controlPk!;
  // Both reports name the same message but different members. The quote is expected for farid and
  // not for bob, whose report blames him for a message that isn't his.
  for (const name of ['farid', 'bob'] as const) {
    const target = { pubkey: memberNamed(name).pubkey, eventId };
    await publish(
      relayUrl(),
      await wrapReport({ target, reason: 'spam', comment: `About ${name}` }, controlPk, reporter),
    );
  }
  // The same recipient key as the real reports, and 1984 is the Nostr kind for reports. The empty
  // events thus look like reports from the outside.
  const tags = [
    ['p', controlPk],
    ['k', '1984'],
  ];
  // Creates 600 events dated up to 599 seconds ahead, so a reader that starts with the newest
  // meets them before the two real reports.
  for (let second = 0; second < 600; second++) {
    // Kind 1059 is a Nostr gift wrap. With empty content there is nothing in it to decrypt, so it
    // can't give a report.
    const empty = { kind: 1059, content: '', tags, created_at: nowSeconds() + second };
    // A new key signs each one, so they can't be recognised by a common sender.
    await publish(relayUrl(), finalizeEvent(empty, generateSecretKey()));
  }
  // Opened after everything is published, so the page must get past the empty events to show the
  // reports.
  await owner.goto(mainChat().replace(/[^/]+$/, 'reports'));
  const report = (name: string) => owner.getByRole('listitem').filter({ hasText: `About ${name}` });
  await report('farid').getByText('Ours only reaches the stairs').waitFor();
  // Bob's report must be shown, just without the quote. Waiting for it first also makes sure that
  // the count below isn't taken too early.
  await report('bob')
    .getByText(/Reported by Greta Holm/)
    .waitFor();
  expect(await report('bob').getByText('Ours only reaches the stairs').count()).toBe(0);
});
