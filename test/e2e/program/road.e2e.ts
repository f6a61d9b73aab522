// The core of the program: two members sign in, read earlier messages, and talk.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMemberPages } from '../support/member-pages.ts';
import { mainChat, typeUntilSeen } from '../support/steps.ts';

const { arrive } = openMemberPages({ inOwnCommunity: true });

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
const composer = (page: Page) => page.getByRole('textbox', { name: 'Message #Chat' });

/** Resolves when the other member sees the message. `npm run bench message` measures how long that takes. */
async function say(text: string, from: Page, to: Page): Promise<void> {
  // `fill` replaces whatever is in the field, so text left there by an earlier step does not end
  // up in the message.
  await composer(from).fill(text);
  await composer(from).press('Enter');
  // The text has to be unique in the conversation, because `waitFor` throws when its locator
  // matches more than one element.
  await conversation(to).getByText(text).waitFor();
}

test('two members can read yesterday’s messages and continue the conversation', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  for (const page of [alice, bob]) {
    expect(page.url()).toBe(mainChat());
    // The author is looked up inside the article that holds the text, so a name on some other
    // message can't satisfy the check.
    const yesterday = conversation(page).getByRole('article').filter({ hasText: 'The map has fourteen balconies' });
    await yesterday.getByText('yuki').first().waitFor();
  }

  await typeUntilSeen(composer(alice), bob);
  await say('Is the roof door open?', alice, bob);
  await say('It is, and the kettle is on.', bob, alice);
  // `say` waits only on the receiving page, so Alice's view of her own message is checked
  // separately.
  await conversation(alice).getByText('Is the roof door open?').waitFor();

  // The reload discards what the page held in memory, so Bob's answer has to be loaded again.
  await alice.reload();
  await conversation(alice).getByText('It is, and the kettle is on.').waitFor();
});

test('new messages in another channel are marked as unread, and start below a separator', async () => {
  const [ines, tomas] = await Promise.all([arrive('ines'), arrive('tomas')]);
  // The string matches only while the link carries the unread mark. The pattern matches the start
  // of the name, so it finds the link with or without the mark.
  const channel = (page: Page, isUnread = false) =>
    page.getByRole('link', { name: isUnread ? 'pass-times Unread messages' : /^pass-times/ });
  for (const page of [ines, tomas]) {
    await channel(page).click();
    await page.getByRole('heading', { name: 'pass-times' }).waitFor();
    await conversation(page).getByRole('article').first().waitFor();
  }
  // Ines has to be in another channel before Tomas writes, and the heading confirms that she is.
  // Otherwise the message could arrive in the channel that she is reading.
  await ines.getByRole('link', { name: /^Chat/ }).click();
  await ines.getByRole('heading', { name: 'Chat' }).waitFor();
  await tomas.getByRole('textbox', { name: 'Message #pass-times' }).fill('The late pass moved to 22:10.');
  await tomas.keyboard.press('Enter');
  // This click is also a check: it waits until the link has the unread mark.
  await channel(ines, true).click();
  const news = conversation(ines).getByRole('separator', { name: 'New messages' });
  await news.waitFor();
  await conversation(ines).getByText('The late pass moved to 22:10.').waitFor();
  await expect.poll(() => channel(ines, true).count()).toBe(0);
});
