// Content that the operator has blocked is replaced by a page that says so.
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { BLOCKLIST_KIND, blocklistHash, type BlocklistScope } from '#src/core/blocklist/blocklist-entry.ts';
import { DESK, openMemberPages, PHONE } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';
import { member, pageFaults, signIn } from '../support/steps.ts';

const pages = openMemberPages();

/** Blocks an ID for this page only. No other page follows this operator. */
async function block(page: Page, scope: BlocklistScope, id: string): Promise<void> {
  const operator = generateSecretKey();
  // The entry names the blocked ID only through a hash of ID and scope. Object.entries turns the
  // object into the list of name and value pairs that Nostr uses for tags.
  const tags = { d: blocklistHash(id, scope), scope, v: '1', status: 'blocked' };
  // Nostr timestamps are in seconds, while Date.now() gives milliseconds.
  const created_at = Math.floor(Date.now() / 1000);
  const entry = finalizeEvent({ kind: BLOCKLIST_KIND, created_at, content: '', tags: Object.entries(tags) }, operator);
  await Promise.all(inject('network').relays.map((relay) => publish(relay, entry)));
  // Takes effect only for later requests, so call this function before the page loads the app. The
  // setting is added at the end of the script, where it replaces an earlier value.
  await page.route('**/env.js', async (route) => {
    const response = await route.fetch();
    const setting = `ENV.BLOCKLIST_AUTHORS = '${getPublicKey(operator)}';`;
    await route.fulfill({ response, body: (await response.text()) + setting });
  });
}

test('an invite to a blocked community shows an "unavailable" page with a link to the start page', async () => {
  const page = await pages.openPage(PHONE);
  const { communityId, inviteUrl } = inject('network');
  await block(page, 'community', communityId);
  // Starts listening before the page opens, because a worker that started earlier would be missed.
  const composer = page.waitForEvent('worker', (worker) => worker.url().includes('quiet-resolve'));
  await page.goto(inviteUrl);
  await page.getByRole('heading', { name: 'This community is unavailable in OSTREL' }).waitFor();
  // The worker ends when the music is ready.
  await new Promise((resolve) => void composer.then((worker) => worker.once('close', resolve)));
  // Both conditions must hold for the same element: the link is there and has the focus. The keys
  // pressed below depend on that.
  await page.getByRole('link', { name: 'Continue' }).and(page.locator(':focus')).waitFor();
  expect(await pageFaults(page)).toEqual([]);
  // The arrow key must not prevent Enter from following the link.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.waitForURL(`${inject('network').app}/`);
});

test('the profile of a blocked account shows only that it is unavailable, and can be closed', async () => {
  const page = await pages.openPage(DESK);
  const { pubkey } = member('bob');
  await block(page, 'user', pubkey);
  // Signing in comes after the block, so that the app starts with the changed settings.
  await signIn(page, member('alice').nsec);
  await page.goto(`${inject('network').app}/${pubkey}`);
  const profile = page.getByRole('dialog', { name: 'Profile' });
  await profile.getByRole('heading', { name: 'This account is unavailable in OSTREL' }).waitFor();
  await page.getByRole('link', { name: 'Continue' }).and(page.locator(':focus')).waitFor();
  expect(await pageFaults(page)).toEqual([]);
  // Pressing a key on a locator focuses it first, so the focus moves from the link to this button.
  await profile.getByRole('button', { name: 'Close profile' }).press('Enter');
  await profile.waitFor({ state: 'detached' });
});
