// A relay group, which its members use like a channel.
import { randomBytes } from 'node:crypto';
import type { Page } from 'playwright-core';
import { afterAll, expect, inject, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { CREATE_GROUP_INVITE_KIND, CREATE_GROUP_KIND, EDIT_GROUP_KIND } from '#src/groups/model/group-kinds.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { closeClients, openClient } from '../../network/plain-client.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { setServers } from '../support/set-servers.ts';
import { composerMenu, pageFaults } from '../support/steps.ts';

/**
 * Takes groups on a relay through the real screens of the app, in separate browser pages for
 * separate people. The first two tests make a fresh group by publishing signed events straight to
 * the relay, then use it in the app by roles and visible labels. What one person does is often
 * awaited on the other's page, so it has to travel through the relay. The last test opens a group
 * that exists already and later puts a scripted relay in place of the real one. openMemberPages
 * registers hooks, so it has to run here and not inside a test.
 */
const { arrive, openPage } = openMemberPages();
afterAll(closeClients);

const addressOf = (groupId?: string) =>
  inject('network').app +
  buildRoutePath({ kind: 'nip29', relayUrl: inject('network').groups.relay as RelayUrl, groupId });
/**
 * With exact, a plain name has to match in full, so 'Delete' doesn't also find 'Delete message'.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * Matches part of the text, so 'Is the bench taken?' still finds the message after its edit to 'Is
 * the bench taken? The oak one.'
 */
const message = (page: Page, text: string) =>
  page.getByRole('region', { name: 'Messages' }).getByRole('article').filter({ hasText: text }).first();
const composer = (page: Page, group: string) => page.getByRole('textbox', { name: `Message ${group}` });

/**
 * Doesn't wait for the message to show up, which is left to the caller. fill itself waits until
 * the box can be edited, so this can directly follow a click on 'Join channel'.
 */
async function write(page: Page, group: string, text: string): Promise<void> {
  await composer(page, group).fill(text);
  await composer(page, group).press('Enter');
}

async function choose(page: Page, text: string, action: string): Promise<void> {
  await message(page, text).click({ button: 'right' });
  await page.getByRole('menuitem', { name: action, exact: true }).click();
}

/** Creates a group owned by Alice. Resolves to its name, which is also its ID and its invite code. */
async function makeGroup(...marks: string[]): Promise<string> {
  // Three random bytes give six hex digits, so that a retry doesn't meet the group of an earlier
  // attempt on the relay.
  const name = `bench-${randomBytes(3).toString('hex')}`;
  const client = await openClient(inject('network').groups.relay);
  const ask = (kind: number, ...tags: string[][]) =>
    client.publish(
      memberNamed('alice').sign({ kind, created_at: nowSeconds(), content: '', tags: [['h', name], ...tags] }),
    );
  // The three events go out one after another, since the later two refer to the group by its h tag
  // and need it to exist.
  expect(await ask(CREATE_GROUP_KIND)).toBe('taken');
  // Marks become tags without a value: 'closed' adds ['closed'] behind ['name', name].
  expect(await ask(EDIT_GROUP_KIND, ['name', name], ...marks.map((mark) => [mark]))).toBe('taken');
  expect(await ask(CREATE_GROUP_INVITE_KIND, ['code', name])).toBe('taken');
  return name;
}

/** Adds the server by its URL. */
async function findServer(page: Page): Promise<void> {
  await page.goto(`${inject('network').app}/discover?tab=communities`);
  await button(page, 'Create community').click();
  await button(page, 'Have an invite or server URL?').click();
  await page.getByRole('textbox', { name: /server URL$/ }).fill(inject('network').groups.relay);
  await button(page, 'Add server').click();
  await button(page, 'Servers').click();
  await page.getByRole('menuitem', { name: 'Harbour Mast' }).click();
}

test('a user can add a server, join a group and use it like any other channel', async () => {
  // A server that is already in the list can't be added again.
  const [group] = await Promise.all([makeGroup(), setServers('ines')]);
  const [ines, alice] = await Promise.all([arrive('ines'), arrive('alice')]);
  await Promise.all([findServer(ines), alice.goto(addressOf(group))]);
  await ines.getByRole('main').getByRole('link', { name: group }).click();
  await ines.getByText("You're not a member of this channel.").waitFor();
  await button(ines, 'Join channel').click();
  await write(ines, group, 'Is the bench taken?');
  expect(await pageFaults(ines)).toEqual([]);

  const question = message(alice, 'Is the bench taken?');
  await question.hover();
  await question.getByRole('button', { name: 'React with 👍' }).click();
  await question.hover();
  await question.getByRole('button', { name: 'Thread' }).click();
  await alice.getByRole('textbox', { name: 'Reply in thread…' }).fill('Only by a gull.');
  await alice.keyboard.press('Enter');
  await choose(alice, 'Is the bench taken?', 'Pin message');

  const own = message(ines, 'Is the bench taken?');
  // Seen before the edit, so that the same checks afterwards show that editing loses neither the
  // reaction nor the reply.
  await own.getByRole('button', { name: '👍, 1 reaction' }).waitFor();
  await own.getByRole('button', { name: /^1 reply/ }).waitFor();
  // In the empty box, ArrowUp opens the user's last message for editing. End then puts the caret
  // behind its text, so that the typing is appended.
  await composer(ines, group).press('ArrowUp');
  await ines.getByRole('textbox', { name: 'Edit message' }).press('End');
  await ines.keyboard.type(' The oak one.');
  await ines.keyboard.press('Enter');
  for (const page of [ines, alice]) {
    const edited = message(page, 'Is the bench taken? The oak one.');
    await edited.getByText('(edited)').waitFor();
    await edited.getByRole('button', { name: '👍, 1 reaction' }).waitFor();
    await edited.getByRole('button', { name: /^1 reply/ }).waitFor();
  }
  // Alice pinned the message before it was edited, yet the list has to show the new text.
  await button(ines, 'Show pinned messages').click();
  await ines.getByRole('region', { name: 'Pinned messages' }).getByText('The oak one.').waitFor();

  await composerMenu(ines).click();
  await ines.getByRole('menuitem', { name: 'Poll' }).click();
  await ines.getByRole('textbox', { name: 'Ask a question…' }).fill('Gull or seal?');
  await ines.getByLabel('Option 1').fill('Gull');
  await ines.getByLabel('Option 2').fill('Seal');
  await button(ines, 'Publish poll').click();
  await message(alice, 'Gull or seal?').getByRole('radio', { name: 'Seal' }).check();
  await message(alice, 'Gull or seal?').getByRole('button', { name: 'Vote' }).click();
  await message(ines, 'Gull or seal?').getByText('1 vote', { exact: true }).waitFor();

  await button(alice, 'Show events').click();
  await button(alice, 'New event').click();
  await alice.getByRole('dialog').getByRole('textbox', { name: 'What' }).fill('Bench repair');
  await button(alice, 'Create event').click();
  await message(ines, 'Bench repair').getByRole('button', { name: 'Going' }).click();
  await message(alice, 'Bench repair').getByText('1 going').waitFor();

  // Opened by keyboard, the search has to take the focus by itself, because the typing below isn't
  // aimed at a field.
  await button(ines, 'Search messages').press('Enter');
  await ines.keyboard.type('oak');
  await ines
    .getByRole('status')
    .filter({ hasText: /^1 result$/ })
    .waitFor();
  await ines.keyboard.press('Enter');
  await ines.keyboard.press('Enter');
  await ines.waitForURL(/\/m\/[0-9a-f]{64}$/);
  await composer(ines, group).waitFor();

  // Only admins can delete other members' messages, and then they are gone for everybody.
  await write(alice, group, 'The gull has left.');
  await message(ines, 'The gull has left.').click({ button: 'right' });
  await ines.getByRole('menuitem', { name: 'Reply', exact: true }).waitFor();
  // count doesn't wait, so the wait for 'Reply' first makes sure that the menu is open; otherwise
  // zero would prove nothing.
  expect(await ines.getByRole('menuitem', { name: /^(Edit|Delete|Pin) message$/ }).count()).toBe(0);
  await ines.keyboard.press('Escape');
  await choose(alice, 'The oak one.', 'Moderation');
  await alice.getByRole('menuitem', { name: 'Delete message' }).click();
  await button(alice, 'Delete').click();
  await message(ines, 'The oak one.').waitFor({ state: 'detached' });
  await write(ines, group, 'It comes back.');
  // Has to be seen first, or the wait for its removal below could succeed before it had even
  // arrived.
  await message(alice, 'It comes back.').waitFor();
  await choose(ines, 'It comes back.', 'Delete message');
  await button(ines, 'Delete').click();
  await message(alice, 'It comes back.').waitFor({ state: 'detached' });

  await button(ines, 'More options').first().click();
  await ines.getByRole('menuitem', { name: 'Mute channel' }).click();
  // The menu is opened again to read the new state from its label, and then serves for leaving
  // too.
  await button(ines, 'More options').first().click();
  await ines.getByRole('menuitem', { name: 'Unmute channel' }).waitFor();
  await ines.getByRole('menuitem', { name: 'Leave channel' }).click();
  await button(ines, 'Join channel').waitFor();
});

test('a closed group accepts a valid invite code, and gives a reason for rejecting others', async () => {
  const [group, page] = await Promise.all([makeGroup('closed'), arrive('lin', PHONE)]);
  await page.goto(addressOf(group));
  const code = page.getByRole('textbox', { name: 'Invite code' });
  await code.fill('guessed');
  await button(page, 'Join channel').tap();
  await page.getByText('this invite code does not work').waitFor();
  // makeGroup uses the group's name as its invite code. The form has to remain usable after the
  // refusal.
  await code.fill(group);
  await button(page, 'Join channel').tap();
  await composer(page, group).waitFor();
  expect(await pageFaults(page)).toEqual([]);
});

/**
 * The second entry is a subscription ID in a REQ and an event in an EVENT. The intersection lets
 * an answer read either, so it must check the type first.
 */
type Frame = readonly [type: string, subject: string & { readonly id: string }];

/** Ways in which a relay can refuse requests, each with the reason that users should see when they write there. */
const BAD_DAYS: readonly (readonly [reason: string, answer: (frame: Frame) => unknown])[] = [
  [
    'the disk is full',
    ([type, subject]) =>
      type === 'REQ' ? ['CLOSED', subject, 'error: too busy'] : ['OK', subject.id, false, 'error: the disk is full'],
  ],
  [
    'there is no such group',
    ([type, subject]) =>
      type === 'REQ' ? ['EOSE', subject] : ['OK', subject.id, false, 'invalid: there is no such group'],
  ],
];

test('a group’s messages stay visible if its relay fails, and visitors can read a public group', async () => {
  const [page, visitor] = await Promise.all([arrive('bob'), openPage()]);
  await Promise.all([page.goto(addressOf('quayside')), visitor.goto(addressOf('quayside'))]);
  await Promise.all([message(page, 'A seal answered').waitFor(), message(visitor, 'A seal answered').waitFor()]);
  await visitor.getByText('to be a part of the chat').waitFor();
  expect(await visitor.getByRole('textbox', { name: 'Message Quayside' }).count()).toBe(0);

  const { host } = new URL(inject('network').groups.relay);
  // Decides how the scripted relay behaves: undefined closes connections, a function gives the
  // reply to a frame. Each socket reads it once on connecting, so a change takes effect with the
  // next reload.
  let answer: ((frame: Frame) => unknown) | undefined;
  await page.context().routeWebSocket(
    (url) => url.host === host,
    (socket) => {
      const answerNow = answer;
      if (!answerNow) return void socket.close();
      socket.onMessage((text) => {
        const frame = JSON.parse(text.toString()) as Frame;
        // Other frames, such as CLOSE, get no reply, nor does a frame for which the answer is
        // undefined.
        const reply = /^(REQ|EVENT)$/.test(frame[0]) && answerNow(frame);
        if (reply) socket.send(JSON.stringify(reply));
      });
    },
  );
  await page.context().route(
    (url) => url.host === host,
    (route) => route.abort(),
  );
  // Discards the failed message again, so that the next round finds just its own. Without a
  // reason, as with closed connections, it is enough that the message can be discarded.
  const writeInVain = async (reason?: string) => {
    await write(page, 'Quayside', 'Anybody there?');
    if (reason) await page.getByText(reason).first().waitFor();
    await message(page, 'Anybody there?').getByRole('button', { name: 'Discard' }).click();
    await message(page, 'A seal answered').waitFor();
  };
  // The reload empties the page's memory, and the relay's host can't be reached, so the message
  // has to come from what the device has kept.
  await page.reload();
  await message(page, 'A seal answered').waitFor();
  await writeInVain();
  // The second relay answers a REQ with EOSE and no events, which must not be taken to mean that
  // the messages are gone.
  for (const [reason, answerSo] of BAD_DAYS) {
    answer = answerSo;
    await page.reload();
    await message(page, 'A seal answered').waitFor();
    await writeInVain(reason);
  }
  // Now connections stay open without any answer, so the page must not wait for EOSE before it
  // shows what it has.
  answer = () => undefined;
  await page.reload();
  await message(page, 'A seal answered').waitFor();
});
