// Channels of a workspace server: what they contain besides messages, and who can change it.
import type { Page } from 'playwright-core';
import { beforeAll, expect, inject, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { addToRelay } from '../../network/relay.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { setServers } from '../support/set-servers.ts';
import { pageFaults, typeUntilSeen } from '../support/steps.ts';

/**
 * Checks channels of a workspace server through the app, for readers, members, admins and somebody
 * new. The first test reads content that is already there, while the others post, vote, moderate
 * or join and use a second page to see the effect. One of them also puts events straight onto the
 * relay, to see that the app judges for itself who may change what. The tests share one server, so
 * posts of an earlier attempt can still be there.
 */
const { arrive } = openMemberPages();
// workspace is declared further down, which works because the hook runs after the whole file has
// been evaluated.
beforeAll(async () => {
  await Promise.all((['ines', 'lin', 'amara', 'sven'] as const).map((name) => setServers(name, workspace())));
});

const workspace = () => inject('network').groups.workspace as RelayUrl;
const open = (page: Page, groupId: string) =>
  page.goto(inject('network').app + buildRoutePath({ kind: 'nip29', relayUrl: workspace(), groupId }));
/**
 * exact keeps out other regions whose name contains the word, such as 'Pinned messages'.
 */
const messages = (page: Page) => page.getByRole('region', { name: 'Messages', exact: true });
/**
 * Takes the last match, so that a retried test finds its own post and not one with the same text
 * from before.
 */
const message = (page: Page, text: string) => messages(page).getByRole('article').filter({ hasText: text }).last();
const composer = (page: Page, channel: string) => page.getByRole('textbox', { name: `Message ${channel}` });

async function write(page: Page, channel: string, text: string): Promise<void> {
  await composer(page, channel).fill(text);
  await composer(page, channel).press('Enter');
}

test('workspace channels show their canvas, diffs, workflows and huddles', async () => {
  const page = await arrive('bob');
  await open(page, 'general');
  await messages(page).getByText('Sven Aas set the topic: “She floats on Saturday”').waitFor();
  await message(page, 'First light').getByRole('img', { name: ':varnish:' }).waitFor();
  await page.getByRole('button', { name: 'Canvas', exact: true }).click();
  await page.getByRole('region', { name: 'Canvas' }).getByRole('heading', { name: 'The boat' }).waitFor();
  expect(await pageFaults(page)).toEqual([]);

  const to = (channel: string | RegExp) =>
    page.getByRole('complementary').first().getByRole('link', { name: channel }).click();
  await to('engine-room');
  await messages(page).getByText('Sven Aas held a huddle').waitFor();
  await messages(page).getByText('2 participants in the huddle').waitFor();
  await messages(page).getByRole('button', { name: 'Show 8 more lines' }).click();
  await messages(page).getByText('return None').waitFor();
  expect(await pageFaults(page)).toEqual([]);

  await to('launches');
  await messages(page).getByText('Approval granted: With both bungs').waitFor();
  await messages(page)
    .getByRole('button', { name: /^Launch checklist/ })
    .click();
  await messages(page).getByText('slide: gently').waitFor();

  await to(/^Alice/);
  await message(page, 'It was its first day out.').waitFor();
  await composer(page, 'Alice').waitFor();
  await to('winter-storage');
  await page.getByText('This channel is archived.').waitFor();
  // count doesn't wait, so the notice has to be there first. Then no box of any kind may be left
  // to write in.
  expect(await page.getByRole('textbox').count()).toBe(0);
});

test('workspace members see who is online or typing, and can vote on forum posts', async () => {
  const [ines, lin] = await Promise.all([arrive('ines'), arrive('lin', PHONE)]);
  const post = (page: Page) => message(page, 'Wet Wednesday');
  // exact matters here: otherwise 1 would also match '-1' or '1 comment'.
  const score = (page: Page, value: number) => post(page).getByText(String(value), { exact: true }).waitFor();
  await Promise.all([open(ines, 'names'), open(lin, 'names')]);
  await typeUntilSeen(composer(lin, 'names'), ines);
  const online = ines.getByRole('complementary', { name: 'Members' }).locator('section', { hasText: 'Online' });
  await online.getByText('Lin', { exact: true }).waitFor();
  await composer(lin, 'names').fill('**Wet Wednesday.** We should be honest.');
  await lin.getByRole('button', { name: 'Send message' }).tap();
  await post(ines).waitFor();

  await post(ines).getByRole('button', { name: 'Upvote' }).click();
  await score(lin, 1);
  // The new vote replaces the old one, so the score goes from 1 to -1 and not to 0.
  await post(ines).getByRole('button', { name: 'Downvote' }).click();
  await score(lin, -1);
  // Removing a vote leaves none, rather than restoring the vote before it.
  await post(ines).getByRole('button', { name: 'Downvote' }).click();
  await score(lin, 0);
  // So far the pages have followed the votes one by one. A page that loads them afresh must come
  // to 0 as well.
  await ines.reload();
  await score(ines, 0);

  await post(lin).getByRole('button', { name: 'Comment' }).tap();
  await lin.getByRole('textbox', { name: 'Reply in thread…' }).fill('It had to be said.');
  // The channel has a send button too; the one of the thread comes last.
  await lin.getByRole('button', { name: 'Send message' }).last().tap();
  await post(ines).getByRole('button', { name: '1 comment' }).click();
  await ines.getByRole('region', { name: 'Thread' }).getByText('It had to be said.').waitFor();
  expect(await pageFaults(ines)).toEqual([]);
});

test('only authors and admins can change messages, and system events of members are ignored', async () => {
  const [amara, sven] = await Promise.all([arrive('amara'), arrive('sven')]);
  await Promise.all([open(amara, 'general'), open(sven, 'general')]);
  // A retried test finds messages of the first attempt.
  const words = `Who has sandpaper number ${nowSeconds()}?`;
  await write(amara, 'general', words);
  const question = message(sven, words);
  const id = (await question.getAttribute('data-event-id')) ?? '';
  // Lin's signature on these events is genuine, so the app has to ignore them for her lack of
  // rights.
  const byLin = (kind: number, content: string, ...tags: string[][]) =>
    memberNamed('lin').sign({ kind, content, created_at: nowSeconds(), tags: [['h', 'general'], ...tags] });
  // Lin tries to delete Amara's question, to give it another text and to announce a deleted
  // channel in Sven's name. Her plain message comes last as a marker: once it is visible, the
  // events before it have had their chance to take effect.
  await addToRelay(
    workspace(),
    byLin(5, '', ['e', id], ['k', '9']),
    byLin(40_003, 'I have the sandpaper.', ['e', id]),
    byLin(40_099, JSON.stringify({ type: 'channel_deleted', actor: memberNamed('sven').pubkey })),
    byLin(9, 'Nothing happened here.'),
  );
  for (const page of [amara, sven]) {
    await message(page, 'Nothing happened here.').waitFor();
    await message(page, words).waitFor();
    expect(await page.getByText(/I have the sandpaper|deleted the channel/).count()).toBe(0);
  }

  // What Lin couldn't do has to work for Sven, and to reach the author's page.
  await question.click({ button: 'right' });
  await sven.getByRole('menuitem', { name: 'Moderation' }).click();
  await sven.getByRole('menuitem', { name: 'Delete message' }).click();
  await sven.getByRole('button', { name: 'Delete', exact: true }).click();
  await message(amara, words).waitFor({ state: 'detached' });
});

test('a user can join a workspace by an admin’s invite link after accepting its terms', async () => {
  const [sven, farid] = await Promise.all([arrive('sven'), arrive('farid')]);
  await open(sven, 'general');
  await sven.getByRole('main').getByRole('button', { name: 'More options' }).first().click();
  await sven.getByRole('menuitem', { name: 'Invite people' }).click();
  await sven.getByRole('dialog').getByRole('button', { name: 'Copy link' }).click();
  // Copying is asynchronous, so the clipboard is read after the button confirms it.
  await sven.getByRole('dialog').getByRole('button', { name: 'Copied' }).waitFor();
  await farid.goto(await sven.evaluate(() => navigator.clipboard.readText()));
  const dialog = farid.getByRole('dialog');
  await dialog.getByRole('checkbox').first().click();
  // Must be another box than the first, as a second click on the same one would clear it.
  await dialog.getByRole('checkbox').last().click();
  await dialog.getByRole('button', { name: 'Join', exact: true }).click();
  await farid.getByRole('complementary').first().getByRole('link', { name: 'general' }).click();
  await message(farid, 'First light').waitFor();
});
