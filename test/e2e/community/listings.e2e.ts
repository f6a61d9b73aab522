// A community is listed publicly, and its members recommend it.
import { finalizeEvent } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { finalizeWithPow } from '#src/accounts/signers/proof-of-work.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { BOOST_KIND, buildBoostEvent } from '#src/community/admin/listings/boost-events.ts';
import { listingFromEvent } from '#src/community/admin/listings/listing-events.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages } from '../support/member-pages.ts';

const { arrive, ownRelays } = openMemberPages({ inOwnCommunity: true });

const openMenu = (page: Page) => page.getByRole('button', { name: 'Community menu' }).click();
/**
 * The name is matched exactly because Playwright otherwise accepts any name that contains the
 * text, so 'Boost' would also match 'Boost again'.
 */
const choose = async (page: Page, name: string) => {
  await openMenu(page);
  await page.getByRole('button', { name, exact: true }).click();
};
/**
 * Takes the last dialog in the page, so that with several open the one added latest gets the
 * click.
 */
const press = (page: Page, name: string) =>
  page.getByRole('dialog').last().getByRole('button', { name, exact: true }).click();
const close = (page: Page) => press(page, 'Close');

const list = async (owner: Page) => {
  await choose(owner, 'Share to Discover');
  await press(owner, 'Share publicly');
  // The confirmation has the role alertdialog, which a search for 'dialog' doesn't find, so press
  // can't be used here.
  await owner.getByRole('alertdialog').getByRole('button', { name: 'Share Publicly' }).click();
  await owner.getByText('Ostrel is now publicly listed.').waitFor();
};
/**
 * Reads the events held by the first relay directly, independent of what a page shows. Events that
 * can't be read as a listing are left out.
 */
const ownListings = () =>
  ownRelays()[0]!.events.filter((event) => event.pubkey === memberNamed('owner').pubkey && listingFromEvent(event));

test('the owner can list and unlist a community in Discover, and members can boost it', async () => {
  const owner = await arrive('owner');
  await list(owner);
  const { pubkey, secretKey } = memberNamed('bob');
  const [relay] = ownRelays();
  // Available at this point because list has waited for the notice that the community is listed.
  const [listing] = ownListings();
  // Builds a boost by bob that is dated back by the given number of days, which can't be done
  // through the UI. For 26 days, 26 * 86,400 = 2,246,400 seconds are subtracted.
  const boostOf = async (days: number) =>
    finalizeWithPow({ ...buildBoostEvent([listing!.id]), created_at: nowSeconds() - days * 86_400 }, secretKey, 18);
  // Added before alice arrives, so her page finds one boost from the start.
  relay!.add(await boostOf(26));

  const alice = await arrive('alice');
  await choose(alice, 'Boost');
  // This one is bob's. Alice's own makes it two, and with 5 more needed, level 2 is reached at
  // seven.
  await alice.getByText('1 boost', { exact: true }).waitFor();
  await press(alice, 'Boost');
  await alice.getByText(/^Boosting until /).waitFor();
  await alice.getByText('5 more for level 2').waitFor();
  // The boost has just started.
  expect(await alice.getByRole('button', { name: 'Boost again' }).count()).toBe(0);
  await close(alice);
  // count doesn't wait, so it is polled until both boosting members are marked.
  await expect.poll(() => alice.getByRole('img', { name: 'Boosting this community' }).count()).toBe(2);

  const bob = await arrive('bob');
  await choose(bob, 'Boost');
  // Bob is offered this at once, unlike alice, because his boost is 26 days old. It still counted
  // as a boost above.
  await press(bob, 'Boost again');
  await bob.getByRole('button', { name: 'Boost again' }).waitFor({ state: 'detached' });
  const boosts = () => relay!.events.filter((event) => event.kind === BOOST_KIND && event.pubkey === pubkey);
  // Bob's old boost is on the relay too, so finding any boost of his would prove nothing. One from
  // the last 600 seconds must be the new one.
  await expect.poll(() => boosts().some((event) => event.created_at > nowSeconds() - 600)).toBe(true);
  await press(bob, 'Remove boost');
  await bob.getByText(/^Boosting until /).waitFor({ state: 'detached' });
  // Neither the old nor the new boost may remain for this listing. Events of the same kind that
  // don't name it in a tag are allowed to stay.
  await expect.poll(() => boosts().filter(({ tags }) => tags.some(([, id]) => id === listing!.id))).toEqual([]);

  await choose(owner, 'Share to Discover');
  await press(owner, 'Unpublish from Discover');
  await owner.getByText('Ostrel is no longer listed by you.').waitFor();
  await openMenu(owner);
  // Shows that the menu is open. The next wait would also succeed at once if the menu had not
  // appeared.
  await owner.getByRole('button', { name: 'Mark all as read' }).waitFor();
  await owner.getByRole('button', { name: 'Boost', exact: true }).waitFor({ state: 'detached' });
});

test('a community disappears from Discover once its invite links are revoked', async () => {
  const owner = await arrive('owner');
  await list(owner);
  // Kind 3 is the Nostr follow list, and each p tag names a followed key. With it alice follows
  // the owner, which the 'Friends' view depends on.
  const follows = { kind: 3, created_at: nowSeconds(), tags: [['p', memberNamed('owner').pubkey]], content: '' };
  // Published before alice arrives, so that her page can load it from the beginning.
  ownRelays()[0]!.add(finalizeEvent(follows, memberNamed('alice').secretKey));
  const alice = await arrive('alice');
  const cardOn = (page: Page) => page.getByRole('article', { name: 'Ostrel', exact: true });
  const showOnly = (page: Page, scope: string) => page.getByRole('button', { name: scope, exact: true }).click();
  // Both must see the card before the links are revoked. Otherwise its absence at the end would
  // not show that revoking had an effect.
  for (const [page, scope] of [
    [owner, 'You'],
    [alice, 'Friends'],
  ] as const) {
    await page.goto(`${inject('network').app}/discover?tab=communities`);
    await showOnly(page, scope);
    await cardOn(page).getByRole('link', { name: 'Open', exact: true }).waitFor();
  }
  // Opened through the card, so Discover stays in the browser history for the way back.
  await cardOn(owner).getByRole('link', { name: 'Open', exact: true }).click();
  await choose(owner, 'Moderation');
  await owner.getByRole('button', { name: 'Invite links' }).click();
  await owner.getByRole('button', { name: /^Revoke all/ }).click();
  await owner
    .getByRole('alertdialog')
    .getByRole('button', { name: /^Revoke/ })
    .click();
  await owner.getByText('Invite links revoked').first().waitFor();
  // Goes back as many steps as it takes, since the number of history entries added in between
  // isn't fixed here.
  while (!owner.url().includes('/discover')) await owner.goBack();
  await showOnly(owner, 'You');
  await owner.getByText("You haven't listed a community yet.").waitFor();
  // Alice's page was left on Discover, so it is reloaded to fetch the current state.
  await alice.reload();
  await showOnly(alice, 'Friends');
  await alice.getByText('None of the people you follow have listed a community yet.').waitFor();
});

test('a dissolved community is removed from Discover', async () => {
  const owner = await arrive('owner');
  await list(owner);
  // Confirms that the relay holds a listing, so that the empty list at the end means it was
  // removed.
  expect(ownListings()).toHaveLength(1);
  await choose(owner, 'Dissolve community');
  await owner.getByRole('alertdialog').getByRole('button', { name: 'Dissolve community' }).click();
  await owner.getByRole('heading', { name: 'Community dissolved' }).waitFor();
  // Not polled: when the heading appears, the listing must already be gone from the relay.
  expect(ownListings()).toEqual([]);
});
