// Staff move messages to other channels, and everybody finds them there.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import { drawPortrait } from '../../network/portrait.ts';
import { seededCommunity, writeMove, writeTopic } from '../../network/seed-community.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';

const { arrive, relayUrl } = openMemberPages({ inOwnCommunity: true });

const openChannel = (page: Page, name: string) => page.getByRole('link', { name: new RegExp(`^${name}`) }).click();
const messageOf = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });
/** Which of `words` the messages of the open channel contain, in their order. */
const beginnings = async (page: Page, words: readonly string[]) => {
  const texts = await page.getByRole('article').allInnerTexts();
  return texts.flatMap((text) => words.filter((word) => text.includes(word)));
};

test('messages that staff move appear in other channels in their old order, with a link to the original', async () => {
  const [alice, lin] = await Promise.all([arrive('alice'), arrive('lin', PHONE)]);
  await openChannel(alice, 'antennas');
  await alice.getByRole('button', { name: 'Select messages' }).click();
  await messageOf(alice, 'Don’t touch it').click();
  await messageOf(alice, 'Measured the new one').getByRole('checkbox').press('Space');
  await alice.getByRole('toolbar', { name: '2 selected messages' }).getByRole('button', { name: 'Move' }).click();
  const dialog = alice.getByRole('dialog', { name: 'Move messages' });
  await dialog.getByPlaceholder('Search topics and paths…').fill('notice');
  await dialog.getByRole('checkbox', { name: 'noticeboard' }).click();
  await dialog.getByPlaceholder('Search topics and paths…').fill('');
  await dialog.getByRole('checkbox', { name: 'build-logs', exact: true }).click();
  await dialog.getByRole('button', { name: 'Move messages' }).click();
  await alice.getByRole('button', { name: /noticeboard \(2\)/ }).waitFor();
  await alice.getByRole('button', { name: /build-logs \(2\)/ }).waitFor();
  await messageOf(alice, 'Measured the new one').waitFor({ state: 'detached' });

  await lin.getByRole('button', { name: 'Back to channels' }).tap();
  await lin.getByRole('link', { name: /^noticeboard/ }).tap();
  const order = ['House rules', 'Measured the new one', 'Don’t touch it', 'New mast', 'Film night'];
  await expect.poll(() => beginnings(lin, order), { timeout: 30_000 }).toEqual(order);

  // A member without the permission publishes a move directly to the relay. The next valid change arrives after it.
  const rules = messageOf(lin, 'House rules');
  const messageId =
    (await rules.getAttribute(EVENT_ID)) ?? (await rules.locator(`[${EVENT_ID}]`).getAttribute(EVENT_ID));
  const forged = { by: memberNamed('lin'), from: 'noticeboard', messageId: messageId!, under: ['antennas'] };
  await publish(relayUrl(), await writeMove(seededCommunity([relayUrl()]), forged));
  await openChannel(alice, 'noticeboard');
  // Moved messages can be selected like all others.
  await alice.getByRole('button', { name: 'Select messages' }).click();
  await messageOf(alice, 'Measured the new one').getByRole('checkbox').click();
  await alice.getByText('Selected: 1').waitFor();
  await alice.keyboard.press('Escape');
  await messageOf(alice, 'Film night').click({ button: 'right' });
  await alice.getByRole('menuitem', { name: 'Move to topic…' }).click();
  await dialog.getByRole('checkbox', { name: 'how-to', exact: true }).click();
  await dialog.getByRole('button', { name: 'Move messages' }).click();
  await messageOf(lin, 'Film night').waitFor({ state: 'detached' });
  expect(await beginnings(lin, order)).toEqual(order.slice(0, -1));
  // Among posts, a message is titled by its first words.
  await openChannel(alice, 'how-to');
  await alice.getByRole('article', { name: /^Film night on Sunday/ }).waitFor();

  await messageOf(lin, 'Measured the new one').getByRole('button', { name: 'from antennas' }).tap();
  await lin.getByRole('textbox', { name: 'Message #antennas' }).waitFor();
  await messageOf(lin, 'Measured the new one').waitFor();

  // Deleting a channel would delete the messages written there that now appear elsewhere.
  await alice.getByRole('link', { name: /^antennas/ }).click({ button: 'right' });
  await alice.getByRole('menuitem', { name: 'Delete channel' }).click();
  await alice.getByRole('dialog').getByRole('button', { name: 'Delete channel' }).click();
  await alice.getByText('This topic holds original messages displayed in other topics.').waitFor();
});

test('a subtopic can be created by keyboard, and only its author follows it automatically', async () => {
  const [alice, lin] = await Promise.all([arrive('alice'), arrive('lin')]);
  await alice.getByRole('link', { name: 'Topics' }).press('Enter');
  const card = (page: Page, name: string) => page.getByRole('article', { name });
  await card(alice, 'antennas').getByRole('button', { name: 'New subtopic' }).press('Enter');
  const dialog = alice.getByRole('dialog', { name: 'New topic' });
  const picture = { name: 'mast.png', mimeType: 'image/png', buffer: Buffer.from(drawPortrait('a1b2c3d4e5f6')) };
  await dialog.locator('input[type=file]').setInputFiles(picture);
  await dialog.getByRole('button', { name: 'Remove avatar' }).waitFor();
  await dialog.getByRole('textbox', { name: 'Name' }).fill('Masts');
  await alice.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  await alice.getByRole('link', { name: /^Masts/ }).waitFor();

  await lin.getByRole('link', { name: 'Topics' }).click();
  await card(lin, 'antennas').getByRole('button', { name: '1 subtopic' }).click();
  await card(lin, 'Masts').locator('img').waitFor();
  expect(await lin.getByRole('link', { name: /^Masts/ }).count()).toBe(0);
  await card(lin, 'Masts').getByRole('button', { name: 'Follow topic' }).click();
  await lin.getByRole('link', { name: /^Masts/ }).waitFor();
});

test('staff can reorder topics by touch, even in a cycle, and readers see names in their language', async () => {
  // A cycle, as when two people move the topics at the same time.
  const community = seededCommunity([relayUrl()]);
  for (const [name, below] of [['ebb', 'flow'] as const, ['flow', 'ebb'] as const]) {
    await publish(relayUrl(), await writeTopic(community, name, below));
  }
  const [alice, lin] = await Promise.all([arrive('alice', PHONE), arrive('lin')]);
  const card = (page: Page, name: string) => page.getByRole('article', { name, exact: true });
  await alice.getByRole('button', { name: 'Back to channels' }).tap();
  await alice.getByRole('link', { name: 'Topics' }).last().tap();
  await lin.getByRole('link', { name: 'Topics' }).click();
  await card(lin, 'flow').waitFor();
  await card(lin, 'ebb').getByRole('button', { name: '1 subtopic' }).press('Enter');
  await lin.getByRole('heading', { name: 'ebb' }).and(lin.locator(':focus')).waitFor();
  await lin.getByRole('button', { name: 'All topics' }).press('Enter');

  const dialog = alice.getByRole('dialog', { name: 'Edit topic' });
  const parents = async (name: string) => {
    await card(alice, name).getByRole('button', { name: 'Edit topic' }).tap();
    await dialog.getByRole('combobox', { name: 'Parent topic (optional)' }).tap();
    return alice.getByRole('option').allInnerTexts();
  };
  const places = await parents('weather-pictures');
  expect(places).toContain('antennas');
  expect(places.filter((path) => path.startsWith('weather-pictures'))).toEqual([]);
  await alice.keyboard.press('Escape');
  await dialog.getByRole('button', { name: 'Cancel' }).tap();

  await parents('ebb');
  await alice.getByRole('option', { name: 'No parent' }).tap();
  await dialog.getByRole('textbox', { name: 'Name', exact: true }).fill('Low water');
  for (const [language, field, name] of [
    ['Deutsch', 'Name (DE)', 'Niedrigwasser'],
    ['English', 'Name (EN)', 'Low tide'],
  ] as const) {
    await dialog.getByRole('button', { name: 'Add language' }).tap();
    await alice.getByRole('menuitem', { name: language }).tap();
    await dialog.getByRole('textbox', { name: field }).fill(name);
  }
  await dialog.getByRole('button', { name: 'Save' }).tap();
  await card(alice, 'Low tide').waitFor();
  await card(lin, 'Low tide').getByRole('button', { name: '1 subtopic' }).click();
  await card(lin, 'flow').getByRole('button', { name: '0 subtopics' }).waitFor();
});

test('several messages can be deleted at the same time for all members', async () => {
  const [owner, lin] = await Promise.all([arrive('owner'), arrive('lin')]);
  await openChannel(lin, 'weather-pictures');
  await messageOf(lin, 'A little noise').waitFor();
  await openChannel(owner, 'weather-pictures');
  await owner.getByRole('button', { name: 'Select messages' }).click();
  for (const text of ['A little noise', 'I didn’t sleep']) await messageOf(owner, text).getByRole('checkbox').click();
  await owner.getByRole('toolbar', { name: '2 selected messages' }).getByRole('button', { name: 'Delete' }).click();
  await owner.getByRole('dialog', { name: 'Delete 2 messages?' }).getByRole('button', { name: 'Delete' }).click();
  for (const text of ['A little noise', 'I didn’t sleep']) await messageOf(lin, text).waitFor({ state: 'detached' });
  await messageOf(lin, 'Three in the morning').waitFor();
  expect(await owner.getByRole('toolbar', { name: /selected/ }).count()).toBe(0);
});
