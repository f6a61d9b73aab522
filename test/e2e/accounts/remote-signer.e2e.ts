// Members whose key is held by a third-party remote signer (NIP-46).
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { needs } from '../../real-servers.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { showSignerCode, startRealSigner } from '../support/real-signer.ts';
import { mainChat, member, openLogin, signIn } from '../support/steps.ts';

/**
 * The signers started below use the relay that `relayUrl()` names. It is called inside
 * `startSigner`, so the address is read while a test runs and not when the module loads.
 */
const { arrive, openPage, relayUrl } = openMemberPages({ inOwnCommunity: true });

/** The kind that it signs most: the seal around everything written in a community. */
const SEAL_KIND = 20_013;

/**
 * The code decides how the two sides meet. Without one, the test hands the returned `address` to
 * the login form; with one, the signer is started with the code that the login screen already
 * shows.
 */
async function startSigner(name: string, code?: string) {
  const { address, comeBack, server } = await startRealSigner(member(name).nsec, relayUrl(), code);
  return {
    address,
    leave: () => server.stop(),
    // The default restarts the signer with the same member's key. Another name gives it that
    // member's key instead, while the page stays logged in as before.
    comeBack: (account = name) => comeBack(member(account).nsec),
    /** Without `kind`, it signs everything again. */
    refuse: (kind?: number) => writeFile(join(server.folder, 'rules'), `0 ${kind ?? ''}`),
    // Splitting gives one piece more than there are matches: two signed seals make three pieces,
    // so the result is 2, and output without a match gives 0. The count covers the whole output,
    // so a test compares two readings.
    countSeals: () => server.output().split(`sign_event Some(${SEAL_KIND})`).length - 1,
  };
}

const composer = (page: Page) => page.getByRole('textbox', { name: /^Message / });
/**
 * The text matches as a substring, so several articles may qualify. `first()` keeps Playwright
 * from rejecting an action on more than one element.
 */
const messageOf = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text }).first();

/**
 * Resolves after the key press, not after delivery. Tests that need the delivery wait for the text
 * on the other member's page.
 */
async function say(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await composer(page).press('Enter');
}

/**
 * The name only has to begin the button's label, so "Bob" also finds "Bob Lindqvist". The final
 * wait lets `say` follow directly.
 */
async function talkPrivately(page: Page, name: string): Promise<void> {
  await page.getByRole('link', { name: /^Direct messages/ }).click();
  await page.getByRole('complementary').getByRole('button', { name: 'New message' }).click();
  await page.getByRole('searchbox', { name: /^Search a name/ }).fill(name);
  await page
    .locator('main')
    .getByRole('button', { name: new RegExp(`^${name}`) })
    .click();
  await composer(page).waitFor();
}

describe('a member with a remote signer', needs('remote-signer'), () => {
  test('logs in by the signer’s link, writes, reacts, and receives direct messages immediately', async () => {
    const signer = await startSigner('ines');
    const [ines, bob] = await Promise.all([openPage(), arrive('bob')]);
    await signIn(ines, signer.address);
    await say(bob, 'Who is there?');
    await messageOf(ines, 'Who is there?').hover();
    await ines.getByRole('button', { name: 'React with 👍' }).click();
    await messageOf(bob, 'Who is there?').getByRole('button', { name: '👍, 1 reaction' }).waitFor();
    await say(ines, 'Me, from afar');
    await messageOf(bob, 'Me, from afar').waitFor();

    await talkPrivately(ines, 'Bob');
    await say(ines, 'Between us');
    await talkPrivately(bob, 'Inês');
    await messageOf(bob, 'Between us').waitFor();
    // The first private answer becomes readable after the button is clicked. The second one below
    // must appear without another click.
    await say(bob, 'Of course');
    await ines.getByRole('button', { name: 'Decrypt my messages' }).click();
    await messageOf(ines, 'Of course').waitFor();
    await say(bob, 'Always');
    await messageOf(ines, 'Always').waitFor({ timeout: 10_000 });
  });

  test('logs in by QR code; a message waits while the signer is offline, and is then signed once', async () => {
    const sven = await openPage();
    await openLogin(sven);
    // The login screen has to be open first, because the signer is started with the code read from
    // it.
    const signer = await startSigner('sven', await showSignerCode(sven));
    await sven.waitForURL(mainChat());
    const bob = await arrive('bob');
    await say(sven, 'Off for a minute');
    await messageOf(bob, 'Off for a minute').waitFor();

    await signer.leave();
    await say(sven, 'Is anybody home?');
    await wait(60_000);
    await signer.comeBack();
    // The baseline for the comparison below, which expects a single further seal: the one of the
    // waiting message.
    const seals = signer.countSeals();
    // Keeps typing, one dot a second, until Bob sees the message. The dots stay in the composer,
    // but the next `say` replaces them because `fill` overwrites the content.
    while (!(await messageOf(bob, 'Is anybody home?').isVisible())) {
      await composer(sven).pressSequentially('.');
      await wait(1_000);
    }
    // Presence and typing signals weren't signed earlier, so the program didn't ask the signer for them again.
    expect(signer.countSeals() - seals).toBe(1);

    await signer.refuse(SEAL_KIND);
    await say(sven, 'No');
    await sven.getByText("Your message wasn't signed").waitFor();
    // The reaction goes to a message that Bob already has, so the refused signature can only
    // concern the reaction.
    await messageOf(sven, 'Is anybody home?').hover();
    await sven.getByRole('button', { name: 'React with 👍' }).click();
    await sven.getByText("Your reaction wasn't sent").waitFor();

    // Lifts the refusal before the key is swapped. Otherwise the last message could fail because
    // of the rule and not because of the other account.
    await signer.refuse();
    await signer.leave();
    await signer.comeBack('greta');
    await say(sven, 'Who am I?');
    await sven.getByText('Your signer answered for another account').waitFor();
  });
});
