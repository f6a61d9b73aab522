// The owner opens the list of members in a community with 5,000 of them.
import type { Page } from 'playwright-core';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { seededCommunity } from '../network/seed-community.ts';
import { openChat, signIn } from './chat.ts';

/**
 * Gives the relays a join and a profile for each generated member, opens the list as the owner and
 * returns the page once it has settled. `workOnMembers` then clicks through that page while a loop
 * of animation frames inside it records the longest gap. The loop keeps its state on the page's
 * global object, because the separate `evaluate` calls share nothing else, so the page must not be
 * reloaded halfway.
 */
const MEMBERS = 5_000;
/** The time limit for reading all of them. */
const PATIENCE_MS = 120_000;
const SETTLED_MS = 10_000;
const LIST = 'section[tabindex]';

export async function openManyMembers(): Promise<Page> {
  const { browser, network } = await openChat();
  const stream = currentGuestbookStreamKey(seededCommunity(network.info.relays));
  for (let index = 0; index < MEMBERS; index++) {
    const secretKey = generateSecretKey();
    const join = buildJoinRumor(getPublicKey(secretKey) as Pubkey, nowMs() - index * 60_000);
    const wrap = await wrapGuestbookRumor(join, stream, new SecretKeySigner(secretKey));
    // 7 and 5,000 have no common factor, so each number from 0 to 4,999 occurs once, but not in
    // the order of joining: indexes 0, 1 and 2 give 0, 7 and 14, and index 715 gives 5. Sorting by
    // name therefore has real work to do.
    const content = JSON.stringify({ name: `Member ${(index * 7) % MEMBERS}` });
    const profile = finalizeEvent({ kind: 0, created_at: nowSeconds(), tags: [], content }, secretKey);
    for (const relay of network.relays) relay.add(wrap, profile);
  }
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  await signIn(page, 'owner');
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  const { app, communityId } = network.info;
  await page.goto(`${app}/c/${communityId}/members`);
  // Waits for the count in the heading, not just for the list: 4,999 keeps it waiting, while 5,012
  // is enough, so members beyond the generated ones do no harm.
  await page.locator(`${LIST} h2`, { hasText: /5,\d{3}/ }).waitFor();
  await page.waitForTimeout(SETTLED_MS);
  return page;
}

/**
 * Opens the list, searches, sorts, selects everybody, opens the dialogs for kicking and banning, and scrolls. Returns
 * the longest time without a new frame, in milliseconds.
 */
export async function workOnMembers(page: Page): Promise<number> {
  await page.evaluate(() => {
    const shared = globalThis as { longestMs?: number; watch?: number };
    // The loop of an earlier call is still running, as each frame requests the next one. It is
    // cancelled here so that loops don't pile up; on the first call there is nothing to cancel.
    cancelAnimationFrame(shared.watch ?? 0);
    shared.longestMs = 0;
    let lastMs = performance.now();
    const watch = () => {
      const nowMs = performance.now();
      // A blocked main thread delays the next callback, so the gap shows the blockage: with steady
      // frames at 60 Hz it stays near 17 ms, and a task of 200 ms raises it to at least about
      // that.
      shared.longestMs = Math.max(shared.longestMs ?? 0, nowMs - lastMs);
      lastMs = nowMs;
      shared.watch = requestAnimationFrame(watch);
    };
    shared.watch = requestAnimationFrame(watch);
  });
  // The page already shows the list, so it goes to another pane and back to have the opening
  // measured too.
  for (const pane of ['Banned', 'Members']) {
    await page.getByRole('navigation', { name: 'Moderation views' }).getByText(pane, { exact: true }).click();
    await page.waitForTimeout(300);
  }
  const search = page.locator(`${LIST} input[type=search]`);
  for (const key of ['a', 'Backspace', 'c', 'Backspace']) {
    await search.press(key);
    await page.waitForTimeout(300);
  }
  for (const order of [1, 0]) {
    await page.locator(`${LIST} [role=combobox]`).last().click();
    await page.locator('[role=option]').nth(order).click();
    await page.waitForTimeout(300);
  }
  const more = page.locator(LIST).getByRole('button', { name: /^Show all/ });
  // `isVisible` answers at once. Without this check, a list that has no such button would hold up
  // the click until the limit of 120 seconds.
  if (await more.isVisible()) await more.click();
  const all = page.locator(`${LIST} label [role=checkbox]`);
  // Selects everybody and, with the second click, nobody. The loop below relies on starting from
  // an empty selection, since its first click has to select.
  await all.click();
  await page.waitForTimeout(300);
  await all.click();
  await page.waitForTimeout(300);
  for (const action of [/^Kick \(/, /^Ban \(/]) {
    await all.click();
    await page.waitForTimeout(300);
    await page.locator(LIST).getByRole('button', { name: action }).click();
    await page.waitForTimeout(300);
    // Closing the dialog clears the selection.
    await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
    await page.waitForTimeout(300);
  }
  // The steps add up to 0, so the list ends where it started and the next call finds it in the
  // same position.
  for (const pixels of [600, 600, 600, -1_800]) {
    await page.locator(LIST).evaluate((list, by) => list.scrollBy(0, by), pixels);
    await page.waitForTimeout(100);
  }
  return page.evaluate(() => (globalThis as { longestMs?: number }).longestMs ?? 0);
}
