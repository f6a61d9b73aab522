// Members follow the repositories of their channels, and take part in issues.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Locator, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { safeNaddrEncode, safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { parseRepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { seededCommunity, writeTopic } from '../../network/seed-community.ts';
import { fixedBytes, memberNamed } from '../../network/seed-members.ts';
import { coordinateOf, FIRMWARE, openTicket, STATION, writeJob, writeRun } from '../../network/seed-repositories.ts';
import { DESK, openMemberPages, PHONE } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';

const pages = openMemberPages({ inOwnCommunity: true });
/** The server with the build logs has a self-signed certificate. */
const arrive = (name: string, options = DESK) => pages.arrive(name, { ...options, ignoreHTTPSErrors: true });

/**
 * Nostr events carry their time in whole seconds, while `Date.now` counts milliseconds.
 */
const nowSecs = () => Math.floor(Date.now() / 1000);
/**
 * Publishes one event after the other, in the given order. They go to the git relay of the shared
 * network, not to the test's own relays, so they are still there when a test is retried.
 */
const toRelay = async (...events: readonly NostrEvent[]) => {
  for (const event of events) await publish(inject('network').git.relay, event);
};
/**
 * Matches the beginning of the name only, because a link's name grows when there is something
 * unread.
 */
const openChannel = (page: Page, name: string) => page.getByRole('link', { name: new RegExp(`^${name}`) }).click();
const chooseFromMenu = async (page: Page, item: string) => {
  await page.getByRole('button', { name: /^Ostrel/ }).click();
  await page.getByRole('button', { name: item, exact: true }).click();
};

/** Opens the dialog, finds a repository by the typed text, and connects it to a channel. */
async function connect(page: Page, typed: string, choice: string, channel: string): Promise<void> {
  // `typed` can be words to search for or an address, and `choice` is the button that the dialog
  // then offers for it. The dialog closes by itself after the channel is chosen, which tells the
  // caller that it can go on.
  await page.getByRole('button', { name: 'Connect repository' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByPlaceholder('Search, or paste an address').fill(typed);
  await dialog.getByRole('button', { name: choice }).click();
  await dialog.getByRole('button', { name: channel }).click();
  await dialog.waitFor({ state: 'detached' });
}

test('a connected repository’s issues and checks appear in its channel, where members can comment', async () => {
  const owner = await arrive('owner');
  await chooseFromMenu(owner, 'Community settings');
  await owner.getByText('Integrations', { exact: true }).click();
  await connect(owner, 'rooftop', 'Rooftop station', 'build-logs');
  // Kind 30617 announces a git repository on Nostr. With the owner's key and the identifier it
  // forms the address, so this repository is connected without a search.
  const firmware = { kind: 30_617, pubkey: memberNamed(FIRMWARE.owner).pubkey, identifier: FIRMWARE.identifier };
  await connect(owner, safeNaddrEncode(firmware) ?? '', 'Use this repository address', 'spare-parts');
  // Taken after both connections and before the issue is written. The check published later gets
  // this time, so it belongs above the issue although it arrives after it.
  const connectedAt = nowSecs();

  const [alice, lin] = await Promise.all([arrive('alice'), arrive('lin', PHONE)]);
  await openChannel(alice, 'build-logs');
  const toChannels = () => lin.getByRole('button', { name: 'Back to channels' }).tap();
  await toChannels();
  await openChannel(lin, 'build-logs');
  // The messages have to be on the screen before the test leaves the channel, or they could still
  // count as unread below.
  await lin.getByText('First amplifier finished.').waitFor();
  await lin.getByRole('button', { name: 'Topics', exact: true }).tap();
  await toChannels();
  // Everything in the channel has been read.
  await lin.getByRole('link', { name: 'build-logs', exact: true }).waitFor();
  const createdAt = nowSecs();
  const text = { subject: 'Cable too short', content: 'By **a metre**.', labels: ['cables'], createdAt };
  // Goes straight to the relay, as if written in another program. Alice has the channel open and
  // must see the issue there, while Lin is outside and must see the channel marked as unread.
  await toRelay(openTicket(memberNamed('sven'), STATION, text));
  const opened = alice.getByText('Sven Aas opened an issue in rooftop-station');
  await opened.waitFor();
  await lin.getByRole('link', { name: /^build-logs.*unread/i }).waitFor();

  // Late events appear in chronological order. The log never ends, and is read only as far as it is shown.
  const log = `${inject('network').git.logs}/endless.log`;
  // The same job is published and also named in the results of the run, so both events must be
  // made from this one object. The job goes first.
  const job = writeJob(memberNamed('owner'), STATION, log, connectedAt);
  await toRelay(
    job,
    writeRun(memberNamed('owner'), STATION, { conclusion: 'failure', results: [job], createdAt: connectedAt }),
  );
  const run = alice.getByRole('button', { name: 'Checks' });
  await run.click();
  // A row without a box counts as infinitely far down. If the check's row were missing, the
  // comparison below would fail and not pass by accident. With the check at 200 and the issue at
  // 340, it passes.
  const topOf = async (row: Locator) => (await row.boundingBox())?.y ?? Infinity;
  expect(await topOf(run)).toBeLessThan(await topOf(opened));
  // The log has no end, so this text can only appear if the page stops reading by itself.
  await alice.getByText('…truncated').waitFor();

  await alice.getByRole('button', { name: 'Cable too short' }).click();
  const answer = alice.getByRole('textbox', { name: 'Comment publicly on this issue…' });
  await answer.fill('There is a longer one.');
  await answer.press('Enter');
  const thread = alice.getByRole('region', { name: 'Issue' });
  await thread.getByText('There is a longer one.').waitFor();

  // On a phone, the same issue replaces the chat. Users without rights to the repository can't close it.
  await openChannel(lin, 'build-logs');
  await lin.getByRole('button', { name: 'There is a longer one.' }).tap();
  const onPhone = lin.getByRole('region', { name: 'Issue' });
  // Waiting for the comment makes sure that the issue has loaded. Otherwise the missing button
  // below could just mean that the page is still empty.
  await onPhone.getByText('There is a longer one.').waitFor();
  expect(await lin.getByRole('button', { name: 'Mark resolved' }).count()).toBe(0);

  await thread.getByText('There is a longer one.').click({ button: 'right' });
  await alice.getByRole('menuitem', { name: 'Edit' }).click();
  const edited = thread.getByRole('textbox');
  await edited.fill('There is a longer one in the shed.');
  await edited.press('Enter');
  // The new text must come and the old one must go. Either check alone would miss an edit that was
  // added as a second comment. The old text with its full stop isn't part of the new one, so the
  // two can't be confused.
  await onPhone.getByText('There is a longer one in the shed.').waitFor();
  await onPhone.getByText('There is a longer one.', { exact: true }).waitFor({ state: 'detached' });
  // Alice has this button and Lin doesn't, but the new state has to reach Lin's open issue too.
  await alice.getByRole('button', { name: 'Mark resolved' }).click();
  await onPhone.getByText('resolved', { exact: true }).waitFor();
  await thread.getByText('There is a longer one in the shed.').click({ button: 'right' });
  await alice.getByRole('menuitem', { name: 'Delete message' }).click();
  await alice.getByRole('button', { name: 'Delete', exact: true }).click();
  await onPhone.getByText('There is a longer one in the shed.').waitFor({ state: 'detached' });
});

test('a repository’s own channel shows all of its issues, even if one relay is down', async () => {
  const { app, communityId, git } = inject('network');
  // Names under .example are reserved and lead to no server, so the first relay can't answer. All
  // the issues have to come from the second.
  const relayHints = ['wss://gone.example', git.relay] as RelayUrl[];
  const address = parseRepositoryAddress(coordinateOf(FIRMWARE))!;
  const community = seededCommunity(pages.ownRelays().map(({ url }) => url));
  // The topic is written straight into the relays before anybody arrives. `attachedAt: 1` puts the
  // connection at the very start of Unix time, so the age of an issue doesn't place it before the
  // connection.
  const topic = await writeTopic(community, 'kettles', 'build-logs', [{ address, relayHints, attachedAt: 1 }]);
  for (const relay of pages.ownRelays()) relay.add(topic);
  // If it were shown, it would stay below all others for years.
  const ahead = { subject: 'Whistle 0 is from the future', content: '', labels: [], createdAt: nowSecs() + 10 ** 8 };
  // 10 ** 8 seconds are about 1157 days, so the issue is dated more than three years ahead. Its
  // subject fits the pattern counted below, so if it were shown, the count would be 301 and not
  // 300.
  await toRelay(openTicket(memberNamed('sven'), FIRMWARE, ahead));

  const lin = await arrive('lin');
  // The channel's id is computed from its fixed label, so the page can be opened by address
  // without looking for a link.
  await lin.goto(`${app}/c/${communityId}/${bytesToHex(fixedBytes('channel kettles'))}`);
  await expect.poll(() => lin.getByText(/^Whistle \d+ is/).count()).toBe(300);
});

test('the projects page shows more issues than the relay returns at once, and can open new ones', async () => {
  const owner = await arrive('owner');
  await chooseFromMenu(owner, 'Community settings');
  await owner.getByText('Integrations', { exact: true }).click();
  // The address in the form of a git remote, with the owner's npub and the identifier. The dialog
  // has to accept it like the encoded address in the first test.
  const remote = `nostr://${safeNpubEncode(memberNamed(FIRMWARE.owner).pubkey)}/${FIRMWARE.identifier}`;
  await connect(owner, remote, 'Use this repository address', 'spare-parts');
  await chooseFromMenu(owner, 'Projects');
  // The button's name carries the count, as in '300 Issues', so the same locator serves to read
  // the number and to open the list.
  const issues = owner.getByRole('button', { name: /^\d+\s*Issues$/ });
  // A retried test finds issues from the previous attempt.
  await expect.poll(() => issues.innerText()).toMatch(/^30\d\s/);
  // The time makes the title unique, so the issue can't be mistaken for one from an earlier
  // attempt.
  const title = `It whistles in Lydian ${Date.now()}`;

  await owner.getByRole('button', { name: 'New issue' }).click();
  const dialog = owner.getByRole('dialog', { name: 'New issue' });
  await dialog.getByRole('textbox', { name: 'Title' }).fill(title);
  // Once something was typed, only the button closes the dialog. The text is kept until it is opened again.
  await owner.keyboard.press('Escape');
  // This button can only be pressed if Escape has left the dialog open.
  await dialog.getByRole('button', { name: 'Close' }).click();
  await dialog.waitFor({ state: 'detached' });
  // The title isn't typed again. The issue is found by it further down, which shows that the text
  // was kept.
  await owner.getByRole('button', { name: 'New issue' }).click();
  await dialog.getByRole('button', { name: 'steam' }).click();
  const file = { name: 'tune.txt', mimeType: 'text/plain', buffer: Buffer.from('f g a b') };
  await dialog.locator('input[type=file]').setInputFiles(file);
  // The upload puts the file's address into the description. Opening the issue before that would
  // leave the file out.
  await expect.poll(() => dialog.getByRole('textbox', { name: /^Describe/ }).inputValue()).toMatch(/^http/);
  await dialog.getByRole('button', { name: 'Open issue' }).click();
  await dialog.waitFor({ state: 'detached' });

  await issues.click();
  const ofSound = owner.getByRole('button', { name: 'sound', exact: true });
  // The list must first show issues with this label. Only then does a count of zero, after
  // choosing 'steam', prove that the filter works.
  await ofSound.first().waitFor();
  await owner.getByRole('button', { name: 'steam', exact: true }).first().click();
  await expect.poll(() => ofSound.count()).toBe(0);
  // The title ends with the digits of the time. From 1700000123456 the search would be '123456
  // steam', which combines a part of the title with the label.
  await owner.getByRole('searchbox', { name: 'Search', exact: true }).fill(`${title.slice(-6)} steam`);
  await owner.getByRole('button', { name: title }).click();
  // Closing the only issue that matches takes it out of the filtered list, so the notice about no
  // matches must follow.
  await owner.getByText('Close', { exact: true }).click();
  await owner.getByText('Nothing matches the current filters.').waitFor();
});
