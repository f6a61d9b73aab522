// Invites sent to a single person, by a member and by a stranger.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import {
  buildDirectInviteRumor,
  sealDirectInvite,
  wrapDirectInvite,
} from '#src/community/protocol/invites/direct-invite.ts';
import { Person } from '#src/dm/person.fixture.ts';
import { fixedBytes, memberNamed, type MemberName } from '../../network/seed-members.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';
import { installExtension } from '../support/page-signers.ts';
import { mainChat, member, openLogin, signIn } from '../support/steps.ts';

const { arrive, openPage, relayUrl } = openMemberPages({ inOwnCommunity: true });

const enter = (page: Page, name: MemberName) => signIn(page, member(name).nsec);

/**
 * Logs a member in through a signer extension instead of a typed key. It takes the same arguments
 * as `enter`, so `arriveOutside` can use either. The extension goes into the whole browser context
 * before the login page opens, so that page can find it when it loads.
 */
async function enterByExtension(page: Page, name: MemberName): Promise<void> {
  await installExtension(page.context(), memberNamed(name).secretKey);
  await openLogin(page);
  await page.getByRole('button', { name: 'Log in with Extension' }).click();
  await page.waitForURL(mainChat());
}

/** Signed in, but no longer a member of the community. */
async function arriveOutside(name: MemberName, login: (page: Page, name: MemberName) => Promise<void> = enter) {
  const page = await openPage();
  await login(page, name);
  const threshold = page.getByText('Join OSTREL with your current account.');
  const menu = page.getByRole('button', { name: 'Community menu' });
  // A member lands on a page with the community menu, and a user who is already outside lands on
  // the threshold. Waiting for whichever comes first covers both. `first` keeps the locator valid
  // if both should match.
  await menu.or(threshold).first().waitFor();
  // `isVisible` answers at once without waiting, so it means something only after the wait above.
  if (await threshold.isVisible()) return page;
  await menu.click();
  await page.getByRole('button', { name: 'Leave community' }).click();
  // Names match as substrings, so 'Leave' would also match the menu's 'Leave community'. Searching
  // inside the confirmation avoids that.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave' }).click();
  await threshold.waitFor();
  // Invites have timestamps in whole seconds. One from the second of leaving would count as older and stay hidden.
  await page.waitForTimeout(1_000);
  return page;
}

/**
 * Needs a page that shows the community menu, and leaves the dialog closed again, so it can be
 * called repeatedly for the same person.
 */
async function invite(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Community menu' }).click();
  await page.getByRole('button', { name: 'Invite people' }).click();
  await page.getByRole('dialog').getByRole('searchbox').fill(name);
  // A search result is a button that has the person's name followed by their npub. The name goes
  // into the pattern unescaped, so it must not contain characters that are special in a regular
  // expression.
  await page.getByRole('button', { name: new RegExp(`${name}.*npub1`) }).click();
  await page.getByText('Invite sent. Search again to invite more.').waitFor();
  // Escape goes to whatever element has the focus. Pressed before an input of the dialog has it,
  // the key could miss the dialog and leave it open.
  await page.getByRole('dialog').locator('input:focus').waitFor();
  await page.keyboard.press('Escape');
}

test('a direct invite shows its sender, and can be declined or accepted', async () => {
  const [alice, greta] = await Promise.all([arrive('alice'), arriveOutside('greta')]);
  const notice = greta.getByRole('status').filter({ hasText: 'New community invite' });
  // The notice disappears after a few seconds.
  await Promise.all([invite(alice, 'Greta'), notice.getByRole('button', { name: 'View' }).click()]);
  // The locator is looked up anew at each use, so it finds the second invite as well as the first.
  const row = greta.getByRole('button', { name: /Ostrel.*Invited by Alice/ });
  await row.click();
  await greta.getByRole('region', { name: 'Invited by' }).getByText('Alice').waitFor();
  await greta.getByRole('button', { name: 'Decline' }).click();
  // The list must be empty before Alice invites again. Otherwise the next click on the row could
  // hit the invite that was just declined.
  await greta.getByText('You have no pending invites.').waitFor();

  await invite(alice, 'Greta');
  await row.click();
  await greta.getByRole('button', { name: 'Accept invite' }).click();
  await greta.waitForURL(mainChat());
  // The URL alone doesn't show that the conversation can be read, so this waits for the text of a
  // message too.
  await greta.getByText('Ours only reaches the stairs.').first().waitFor();
});

test('a stranger’s invite loads no images or relays until the user agrees', async () => {
  const relay = relayUrl();
  // The profile pictures, the invite's images and its relay all have this host, so one filter on
  // the URL finds each kind of contact.
  const watching = 'watching.example';
  const picture = `https://${watching}/pixel.png`;
  const stranger = new Person();
  const profile = JSON.stringify({ name: 'Mallory', picture, banner: picture });
  const now = Math.floor(Date.now() / 1000);
  // The profile is on the relay before the invite is, so the sender's name can be shown while the
  // picture in the same profile must stay unloaded.
  await publish(relay, await stranger.signer.signEvent({ kind: 0, tags: [], content: profile, created_at: now }));

  const sven = await arriveOutside('sven', enterByExtension);
  // Recording starts after the login, so the list holds only what the page contacts from the
  // invite on. WebSockets have an event of their own and don't appear among the requests.
  const asked: string[] = [];
  sven.on('request', (request) => asked.push(request.url()));
  sven.on('websocket', (socket) => asked.push(socket.url()));
  // A function rather than a fixed list, because `asked` keeps growing and each check needs its
  // current content.
  const toWatcher = () => asked.filter((url) => url.includes(watching));

  // Built only now, after `arriveOutside` has let the second of leaving pass, so that the invite's
  // timestamp is newer.
  await publish(relay, await strangersInvite(stranger, 'sven', `wss://${watching}`, picture));
  await sven.getByRole('link', { name: 'Look at your invite' }).click();
  await sven.getByRole('button', { name: 'Decrypt my messages' }).click();
  await sven.getByRole('button', { name: /Free gold.*Invited by Mallory/ }).click();
  await sven.getByText('You don’t know this sender.').waitFor();
  await sven.getByRole('region', { name: 'Invited by' }).getByText('Mallory').waitFor();
  // A request that should not happen can't be waited for. This pause gives a late one time to show
  // up before the check.
  await sven.waitForTimeout(1_000);
  expect(toWatcher()).toEqual([]);
  await sven.getByRole('button', { name: 'Show the community’s images' }).click();
  // This also proves the check above: the same filter does find requests once the user agrees. The
  // host needn't answer, as an attempt is enough to be recorded.
  await expect.poll(() => toWatcher().length).toBeGreaterThan(0);
});

/** An invite to this network's community, with invalid keys. */
async function strangersInvite(stranger: Person, name: MemberName, relay: string, picture: string) {
  const reader = memberNamed(name).pubkey;
  // The repeated digits only give each value a plausible length in hex, such as 64 characters for
  // 32 bytes. They decrypt nothing, which doesn't matter here because the test only looks at
  // whether the picture is requested.
  const image = { url: picture, key: '1'.repeat(64), nonce: '2'.repeat(24), hash: '3'.repeat(64) };
  // The id, the owner and the salt are taken from the test network, while the name, the images and
  // the only relay are the stranger's choice.
  const bundle = {
    community_id: inject('network').communityId,
    owner: memberNamed('owner').pubkey,
    owner_salt: bytesToHex(fixedBytes('salt')),
    community_root: '4'.repeat(64),
    root_epoch: 0,
    channels: [],
    relays: [relay],
    name: 'Free gold',
    icon: image,
    banner: image,
  };
  // The order matters: the rumor names the stranger as its author, the stranger's signer seals it
  // for the reader, and the sealed result is then wrapped for the same reader.
  const rumor = buildDirectInviteRumor(bundle, stranger.pubkey, nowSeconds());
  return wrapDirectInvite(await sealDirectInvite(rumor, reader, stranger.signer), reader);
}
