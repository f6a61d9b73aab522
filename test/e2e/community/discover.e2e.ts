// Browsing Discover, and whose recommendations it shows.
import { nsecEncode } from 'nostr-tools/nip19';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { mainChat, pageFaults } from '../support/steps.ts';

const { arrive } = openMemberPages();

/**
 * Without `exact`, a name would also match every longer name that contains it. Communities and
 * themes are both shown as articles, so this finds either.
 */
const card = (page: Page, name: string) => page.getByRole('article', { name, exact: true });
const openCommunities = (page: Page) => page.goto(`${inject('network').app}/discover?tab=communities`);

test('a member can search communities and themes in Discover, and join by an invite link', async () => {
  const page = await arrive('jules');
  await openCommunities(page);
  const bakers = card(page, 'Bread Before Six');
  await bakers.getByText('3 channels').waitFor();
  await bakers.getByText(/^Active/).waitFor();
  await bakers.getByText('owned by Paulo Reis').waitFor();
  // Three users whose opinion counts like it. The last two communities aren't recommended by any such user, however
  // many strangers boost them.
  await expect.poll(() => page.getByRole('article').first().getAttribute('aria-label')).toBe('Bread Before Six');
  // `count` doesn't wait, so on an empty page this would pass for the wrong reason. The checks
  // above make sure that the list has loaded.
  expect(await card(page, 'Free Coins Daily').count()).toBe(0);
  expect(await pageFaults(page)).toEqual([]);

  const search = page.getByRole('searchbox', { name: 'Search communities…' });
  await search.fill('moss');
  // Polled because the list is filtered some time after the text is filled in.
  await expect.poll(() => page.getByRole('article').count()).toBe(1);
  await search.fill('');
  await page.getByRole('button', { name: 'You', exact: true }).click();
  await page.getByText("You haven't listed a community yet.").waitFor();

  await page.getByRole('button', { name: 'Create community' }).click();
  await page.getByRole('button', { name: 'Have an invite or server URL?' }).click();
  const field = page.getByRole('textbox', { name: 'Invite link, invite code, or server URL' });
  // Listening starts before the key is typed, so that a request made while typing would be noticed
  // as well.
  const asked: string[] = [];
  page.on('request', (request) => asked.push(request.url()));
  // A user may paste their login key here by mistake. The field must not treat it as an invite
  // code and look it up, as that would put the key into a URL.
  await field.fill(nsecEncode(new Uint8Array(32).fill(1)));
  await field.press('Enter');
  // `fill` replaces the whole text, so nothing of the key remains in the field.
  await field.fill(inject('network').inviteUrl);
  await page.getByText("You're joining").waitFor();
  // Checked only once the invite has been recognised, so a request that the key set off earlier is
  // in the list by now. Only URLs are compared, not the bodies of requests.
  expect(asked.filter((url) => url.includes('nsec1'))).toEqual([]);
  expect(await pageFaults(page)).toEqual([]);
  await page.getByRole('dialog').getByRole('button', { name: 'Join', exact: true }).click();
  await page.waitForURL(mainChat());

  await openCommunities(page);
  await page.getByRole('button', { name: 'Themes' }).click();
  await page.getByRole('searchbox', { name: 'Search themes…' }).waitFor();
  // The link back to the communities is in the settings, which open over this page.
  await page.getByRole('button', { name: 'What Discover shows' }).click();
  await page.getByRole('button', { name: 'Discover settings' }).click();
  await page.getByRole('link', { name: 'Browse Discover' }).click();
  // The same search field as at the start. Its return shows that the link led back to the
  // communities.
  await search.waitFor();
  await page.getByRole('button', { name: 'Themes' }).click();
  await card(page, 'Old Terminal').getByRole('button', { name: 'Try this theme' }).click();
  await page.getByRole('button', { name: 'Use this theme' }).waitFor();
});

test('a user can turn off the curators of Discover to see all communities, and turn them on again', async () => {
  const page = await arrive('greta', PHONE);
  await openCommunities(page);
  // A recommended community has to appear first, so the curators are in effect before they are
  // changed.
  await card(page, 'Slow Radio').waitFor();
  await page.getByRole('button', { name: 'Showing content from: Network' }).click();
  await page.getByRole('button', { name: 'Discover settings' }).click();
  const curator = page.getByRole('textbox', { name: 'Add a curator' });
  // The field takes addresses of curators but also the word 'none'. Another plain word such as
  // 'nobody' must give an error and not switch the curators off.
  await curator.fill('nobody');
  await curator.press('Enter');
  await page.getByText('Not a valid naddr, npub, or hex pubkey.').waitFor();
  await curator.fill('none');
  await curator.press('Enter');
  // Turning the curators off takes effect only after this confirmation.
  await page.getByRole('button', { name: 'I understand' }).click();
  await page.getByText("Anyone's listings. This device only.").waitFor();
  await openCommunities(page);
  const search = page.getByRole('searchbox', { name: 'Search communities…' });
  // The same listing that the default view in the test above must not contain. With the curators
  // off, a search finds it.
  await search.fill('free coins');
  // The listing claims to belong to the bakers' community, which doesn't know it.
  await card(page, 'Free Coins Daily').getByText('shared by Max Gain').waitFor();
  await page.getByRole('button', { name: 'Turn off' }).click();
  // The search text is still in the field, so the card goes away because the curators are back and
  // not because the search changed. No reload is needed.
  await card(page, 'Free Coins Daily').waitFor({ state: 'detached' });
});
