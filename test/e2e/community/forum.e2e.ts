// A forum channel on desktop and phone: posts with titles, and comments in a tree.
import { type Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMemberPages, PHONE } from '../support/member-pages.ts';

const { arrive, scriptRelays } = openMemberPages({ inOwnCommunity: true });

const card = (page: Page, title: string) => page.getByRole('article', { name: title });
/**
 * Reads the first word of each card's label in the order on the page, so 'Your first picture'
 * becomes 'Your'. It doesn't wait for cards, so callers must make sure that the list is complete
 * and sorted.
 */
const titles = (page: Page) =>
  page
    .getByRole('region', { name: 'Posts' })
    .getByRole('article')
    .evaluateAll((cards) => cards.map((each) => each.getAttribute('aria-label')?.split(' ')[0]));

test('members can write posts in a forum channel, find them, and reply to posts and comments', async () => {
  const [ines, lin] = await Promise.all([arrive('ines'), arrive('lin', PHONE)]);
  await ines.getByRole('link', { name: /^how-to/ }).click();
  // The number of comments decides nothing itself, but once it is right, the comments that the
  // order depends on have arrived.
  await card(ines, 'Your first picture').getByText('4 comments').waitFor();
  // Sorted by the newest comment, or by the post itself if it has none.
  expect(await titles(ines)).toEqual(['Three', 'Where', 'Your']);

  // The title is required, and no text gets lost.
  await ines.getByRole('button', { name: 'New post' }).click();
  const text = ines.getByRole('textbox', { name: 'Write your post' });
  await text.fill('Warm water first.');
  await ines.getByRole('button', { name: 'Post', exact: true }).click();
  await ines.getByText('Give your post a title first.').waitFor();
  // Typed with two spaces between the first words, while everything below looks for the title with
  // one.
  await ines.getByRole('textbox', { name: 'Post title' }).fill('Descaling  the kettle');
  // Leaves the unfinished post and opens it again. The draft has to survive that.
  await ines.getByRole('button', { name: 'All posts' }).click();
  await ines.getByRole('button', { name: 'New post' }).click();
  await expect.poll(() => text.inputValue()).toBe('Warm water first.');
  // A post that no relay accepts shows its failure in the list of posts.
  scriptRelays({ refuseEvents: 'blocked: full' });
  await ines.getByRole('button', { name: 'Post', exact: true }).click();
  const failure = card(ines, 'Descaling the kettle').getByText('Failed to send.');
  // The failure must be visible before the relays accept events again. Otherwise the post could
  // still get through on the first attempt, and there would be nothing to retry.
  await failure.waitFor();
  // Without arguments the relays go back to normal, so the retry succeeds.
  scriptRelays();
  await card(ines, 'Descaling the kettle').getByRole('button', { name: 'Retry' }).click();
  await failure.waitFor({ state: 'detached' });

  // The phone shows the conversation without the channel list, so Lin has to go back to reach
  // another channel.
  await lin.getByRole('button', { name: 'Back to channels' }).tap();
  await lin.getByRole('link', { name: /^how-to/ }).tap();
  const found = card(lin, 'Descaling the kettle');
  await found.getByText('New activity').waitFor();
  await found.getByRole('button', { name: /Descaling/ }).tap();
  await lin.getByRole('heading', { name: 'Descaling the kettle' }).waitFor();
  await lin.getByRole('button', { name: 'Add a comment' }).tap();
  await lin.getByRole('textbox', { name: 'Add a comment' }).fill('Vinegar or lemon?');
  await lin.getByRole('button', { name: 'Comment', exact: true }).tap();
  await lin.getByRole('button', { name: 'React with 👍' }).first().tap();
  // Matches any article that contains the words. An article can contain others, so one text may
  // have several matches, which is why some uses below add `first`.
  const comment = (page: Page, words: string) => page.getByRole('article').filter({ hasText: words });
  await comment(lin, 'Vinegar or lemon?').waitFor();

  // The reply appears below the comment.
  await card(ines, 'Descaling the kettle').getByText('New activity').waitFor();
  // Ines has already received the comment at this point, so the order can't change between the
  // click and the reading of the titles.
  await ines.getByRole('button', { name: 'Newest' }).click();
  expect((await titles(ines))[0]).toBe('Descaling');
  await card(ines, 'Descaling the kettle')
    .getByRole('button', { name: /Descaling/ })
    .click();
  // `..` goes up to the comment's parent element, so that a button next to the article is found
  // too, not just one inside it.
  await comment(ines, 'Vinegar or lemon?').locator('..').getByRole('button', { name: 'Reply' }).last().click();
  // Typed without choosing a field: this works only because 'Reply' moves the focus into the text
  // field of the reply.
  await ines.keyboard.type('Lemon. Vinegar stays in the tea.');
  await ines.keyboard.press('Enter');
  await comment(lin, 'Lemon.').waitFor();
  // Compares the left edges on the phone. A reply that starts further to the right is indented
  // below its comment, even on the narrow screen.
  const [outer, inner] = await Promise.all(
    ['Vinegar or lemon?', 'Lemon.'].map((words) => comment(lin, words).first().boundingBox()),
  );
  expect(inner!.x).toBeGreaterThan(outer!.x);
  await ines.getByRole('button', { name: '👍, 1 reaction' }).waitFor();
  // As in a chat, the arrow key edits the last message.
  await ines.getByRole('button', { name: 'Add a comment' }).click();
  // Ines's last message here is her reply, so that is what opens for editing, and Lin must then
  // see the new text.
  await ines.getByRole('textbox', { name: 'Add a comment' }).press('ArrowUp');
  await ines.getByRole('textbox', { name: 'Edit message' }).fill('Lemon, and patience.');
  await ines.keyboard.press('Enter');
  await comment(lin, 'Lemon, and patience.').waitFor();
  await ines.getByRole('button', { name: 'All posts' }).click();
  // Ines has read the post in the meantime, so the mark that Lin's comment had set is gone.
  expect(await card(ines, 'Descaling the kettle').getByText('New activity').count()).toBe(0);

  // Each reader can switch to the chat view and back.
  await ines.getByRole('button', { name: 'More options' }).first().click();
  await ines.getByRole('menuitem', { name: 'View as chat' }).click();
  await ines.getByRole('textbox', { name: 'Message #how-to' }).waitFor();
  // The two replies are Lin's comment and Ines's answer to it, so nested comments count too. The
  // thread shows the same number as '2 comments'.
  await ines
    .getByRole('article')
    .filter({ hasText: 'Warm water first.' })
    .getByRole('button', { name: /^2 replies/ })
    .click();
  const thread = ines.getByRole('region', { name: 'Post', exact: true });
  await thread.getByRole('heading', { name: 'Descaling the kettle' }).waitFor();
  await thread.getByText('2 comments').waitFor();
  await ines.getByRole('textbox', { name: 'Add a comment…' }).waitFor();
  await ines.getByRole('button', { name: 'Close thread' }).click();
  await ines.getByRole('button', { name: 'More options' }).first().click();
  await ines.getByRole('menuitem', { name: 'View as posts' }).click();
  await card(ines, 'Descaling the kettle').waitFor();
});
