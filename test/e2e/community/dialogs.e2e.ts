// Dialogs and definitions: members group messages under a title, and explain words.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { dialogAnchorKey } from '#src/core/names/storage-keys.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import { commentTagsFor } from '#src/chat/timeline/fold/message-references.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { drawPortrait } from '../../network/portrait.ts';
import { seededCommunity, writeAppData } from '../../network/seed-community.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';
import { dialogsClosed, mainChat, pageFaults } from '../support/steps.ts';
import { channelStream, writeMessages } from '../support/written-messages.ts';

const { arrive, ownRelays, relayUrl, scriptRelays } = openMemberPages({ inOwnCommunity: true });

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
/**
 * Finds text anywhere in a message, including a quotation, so more than one message can match.
 * Callers use first(), last() or count() where that matters.
 */
const messageWith = (page: Page, text: string) => conversation(page).getByRole('article').filter({ hasText: text });
const inDialog = (page: Page) => page.getByRole('textbox', { name: 'Reply in this dialog…' });
/**
 * Identifies the entry that links a message to a dialog by its size: it contains the whole message, while a sealed
 * short message is smaller.
 */
const NAMES_MESSAGE_CHARS = 4_000;
/**
 * Used as a prefix to search the keys in localStorage, so the separators at its end are cut off.
 */
const UNLINKED = dialogAnchorKey('' as CommunityId, '' as Pubkey, '').replace(/:+$/, '');

/**
 * Needs an open dialog, since it uses the dialog's own text field. It returns once the message is
 * shown, which doesn't yet mean that the message is linked to the dialog.
 */
async function write(page: Page, text: string): Promise<void> {
  await inDialog(page).fill(text);
  await page.getByRole('button', { name: 'Send message' }).click();
  await messageWith(page, text).waitFor();
}

test('selected messages become a dialog, which others open by its link and continue', async () => {
  const greta = await arrive('greta');
  await greta.getByRole('button', { name: 'Select messages' }).click();
  // Selection must be active before the first click. Until then, a click on a message wouldn't
  // select it.
  await greta.getByText('Selected: 0').waitFor();
  await messageWith(greta, 'I bring the long cable').click();
  await messageWith(greta, 'Who has the spare antenna?').first().click();
  await greta.getByText('Selected: 2').waitFor();
  await greta.getByRole('button', { name: 'Dialog', exact: true }).click();
  await greta.getByRole('textbox', { name: 'Title' }).fill('Things for the roof');
  await greta.getByRole('textbox', { name: 'Hashtags' }).fill('#Roof');
  await greta.getByRole('button', { name: 'Create', exact: true }).click();
  // The address ends with the dialog's ID, 64 hexadecimal digits. Later steps share this address.
  await greta.waitForURL(/\/dialogs\/[0-9a-f]{64}$/);
  await expect.poll(() => conversation(greta).getByRole('article').count()).toBe(2);
  // The message that one of them replies to is elsewhere.
  await messageWith(greta, 'Who has the spare antenna?').getByText('Tonight’s pass').waitFor();

  // Lets the message through but refuses its link to the dialog: content of up to 4,000 characters
  // is accepted, and anything longer gets "blocked: full". This produces the half-finished state
  // that the app has to recover from.
  scriptRelays({ refuseEvents: ({ content }) => (content.length > NAMES_MESSAGE_CHARS ? 'blocked: full' : undefined) });
  await write(greta, 'We also need a lamp');
  await greta.getByText('the dialog could not be linked').waitFor();
  // Without arguments, the relays accept everything again. After the reload, the message must
  // still be in the dialog although its link was refused before.
  scriptRelays();
  await greta.reload();
  await messageWith(greta, 'We also need a lamp').waitFor();

  const link = greta.url();
  // The callback runs in the page, so the prefix is passed in as an argument.
  const unlinked = () =>
    greta.evaluate((prefix) => Object.keys(localStorage).some((key) => key.startsWith(prefix)), UNLINKED);
  // Waits until no message is left without its link. Yuki expects three messages below: the two
  // selected ones and the one about the lamp.
  await expect.poll(unlinked).toBe(false);
  await greta.getByRole('link', { name: 'Chat', exact: true }).click();
  await greta.getByRole('textbox', { name: 'Message #Chat' }).fill(`Come to ${link} please`);
  await greta.getByRole('button', { name: 'Send message' }).click();
  const yuki = await arrive('yuki', PHONE);
  const band = yuki.getByRole('button', { name: /^Dialog: Things for the roof, 3 messages/ });
  // Unlike a locator, an element handle stays with one particular element. It can therefore show
  // whether the row was replaced while the dialog's band was loading.
  const invitation = await messageWith(yuki, 'Come to').elementHandle();
  await band.last().waitFor();
  // A tap on an element that is being replaced would be lost.
  expect(await invitation?.evaluate((row) => row.isConnected)).toBe(true);
  // The message contains a plain address, but readers see the title of the dialog as the link
  // text.
  await messageWith(yuki, 'Come to').getByRole('link', { name: 'Things for the roof' }).tap();
  await messageWith(yuki, 'We also need a lamp').waitFor();
  // Yuki didn't create the dialog, so she may write in it but not edit it. The message awaited
  // above shows that the dialog has loaded, which matters because count() doesn't wait.
  expect(await yuki.getByRole('button', { name: 'Edit dialog' }).count()).toBe(0);
  await write(yuki, 'I have two lamps');
  // Greta's previous page is the dialog, where yuki's message must arrive.
  await greta.goBack();
  await messageWith(greta, 'I have two lamps').waitFor();
  expect(await pageFaults(yuki)).toEqual([]);

  await yuki.goto(mainChat());
  // In the main chat, the answer written in the dialog counts as a reply to the message before it.
  // That message must appear once there, not a second time because of the dialog.
  await messageWith(yuki, 'We also need a lamp').getByRole('button', { name: '1 reply' }).waitFor();
  expect(await messageWith(yuki, 'We also need a lamp').count()).toBe(1);
  await band.last().waitFor();
  await yuki.getByRole('button', { name: 'Collapse' }).last().tap();
  await messageWith(yuki, 'We also need a lamp').waitFor({ state: 'detached' });
  // The collapsed state must survive a reload. Waiting for the band first ensures that the chat is
  // loaded before the messages are counted.
  await yuki.reload();
  await band.last().waitFor();
  expect(await messageWith(yuki, 'We also need a lamp').count()).toBe(0);
  // A link to a hidden message shows it anyway.
  await band.last().tap();
  // Leads from the dialog back to the message's place in the chat, where the dialog is still
  // collapsed. Only the linked message is shown, and the others stay hidden.
  await messageWith(yuki, 'I bring the long cable').getByRole('button', { name: 'Chat' }).tap();
  await yuki.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  await messageWith(yuki, 'I bring the long cable').waitFor();
  expect(await messageWith(yuki, 'We also need a lamp').count()).toBe(0);

  await greta.getByRole('link', { name: 'Dialogs' }).click();
  await greta.getByRole('article', { name: 'Things for the roof' }).click({ button: 'right' });
  await greta.getByRole('menuitem', { name: 'Delete' }).click();
  await greta.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  // Deleting a dialog removes the grouping but not its messages, so the ones that yuki had
  // collapsed appear again.
  await band.first().waitFor({ state: 'detached' });
  await messageWith(yuki, 'We also need a lamp').waitFor();

  // Messages can also be selected in the list of threads from all channels.
  await dialogsClosed(greta);
  // Replaces the last part of the chat's address, so that ".../abc" becomes ".../threads".
  await greta.goto(mainChat().replace(/[^/]+$/, 'threads'));
  await greta.getByRole('article').filter({ hasText: 'We also need a lamp' }).last().click({ button: 'right' });
  await greta.getByRole('menuitem', { name: 'Select messages' }).click();
  // Selecting from a message's menu starts with that message already selected, while the button
  // used earlier starts at 0.
  await greta.getByRole('toolbar', { name: '1 selected message' }).waitFor();
});

/** Writes two threads to the main chat, each with a reply. */
async function writeThreads(): Promise<void> {
  // Starts five minutes ago, so that every message lies in the past. The questions follow at 0 and
  // 1 minutes and the answers at 2 and 3, which leaves the last one two minutes old.
  const startMs = Date.now() - 300_000;
  for (const [at, question, answer] of [
    [0, 'Who brings tea?', 'Green, please.'],
    [1, 'Who brings cake?', 'Apple!'],
  ] as const) {
    const asked = await writeMessages('chat', [{ text: question, ms: startMs + at * 60_000 }]);
    // The written message is sealed. It has to be opened to learn its ID and author, which the
    // reply needs to name it as its parent.
    const { author, kind, rumorId, tags } = openStreamRumor(asked[0]!, channelStream('chat'));
    const parent = commentTagsFor({ id: rumorId, pubkey: author, kind, tags });
    const reply = { text: answer, ms: startMs + (at + 2) * 60_000, kind: COMMENT_KIND, tags: parent };
    // Puts the messages straight into the relays, without a page. The test does this before greta
    // arrives, so she finds them as history.
    for (const relay of ownRelays()) relay.add(...asked, ...(await writeMessages('chat', [reply], 'lin')));
  }
}

test('a dialog of two threads has a branch for each, with its own link, replies and unread mark', async () => {
  await writeThreads();
  const greta = await arrive('greta');
  await messageWith(greta, 'Who brings cake?').waitFor();
  await greta.getByRole('button', { name: 'Select messages' }).click();
  await messageWith(greta, 'Who brings tea?').click();
  await messageWith(greta, 'Who brings cake?').click();
  await greta.getByRole('button', { name: 'Dialog', exact: true }).click();
  await greta.getByRole('textbox', { name: 'Title' }).fill('Refreshments');
  await greta.getByRole('button', { name: 'Create', exact: true }).click();
  await greta.waitForURL(/\/dialogs\/[0-9a-f]{64}$/);
  const branch = (page: Page, name: string) => conversation(page).getByRole('button', { name: `${name} · 1 reply` });
  // This answer is shown in the conversation before any branch has been opened.
  await messageWith(greta, 'Apple!').waitFor();
  await branch(greta, 'Who brings cake?').waitFor();
  // Opening a branch also changes the address, which is what gives each branch its own link.
  await branch(greta, 'Who brings tea?').click();
  const thread = (page: Page) => page.getByRole('region', { name: 'Thread' });
  await thread(greta).getByText('Green, please.').waitFor();

  const yuki = await arrive('yuki', PHONE);
  // Greta has the tea branch open, so her address must take yuki directly to that thread and not
  // just to the dialog.
  await yuki.goto(greta.url());
  await thread(yuki).getByText('Green, please.').waitFor();
  await yuki.getByRole('textbox', { name: 'Reply in thread…' }).fill('Mint for me');
  // The dialog below also has a send button until its microphone button has loaded.
  await yuki.getByRole('button', { name: 'Send message' }).last().tap();
  await thread(greta).getByText('Mint for me').waitFor();
  await yuki.getByRole('button', { name: 'Close thread' }).tap();
  const unread = conversation(yuki).getByRole('button', { name: /New replies/ });
  // Yuki has read the tea thread, so only the cake branch may be marked. Comparing the whole list
  // also rules out a second mark.
  await expect.poll(() => unread.allInnerTexts()).toEqual([expect.stringContaining('Who brings cake?')]);
  expect(await pageFaults(yuki)).toEqual([]);
});

test('messages can be found by hashtags, and forged changes to dialogs and hashtags have no effect', async () => {
  const [greta, yuki] = await Promise.all([arrive('greta'), arrive('yuki')]);
  const map = messageWith(yuki, 'The map has fourteen balconies');
  await map.click({ button: 'right' });
  await yuki.getByRole('menuitem', { name: 'Edit hashtags' }).click();
  // Entered with and without "#", and with a capital letter. The search at the end uses "#maps" in
  // lower case.
  await yuki.getByRole('textbox', { name: 'Hashtags' }).fill('#Maps, sky');
  await yuki.keyboard.press('Enter');
  await yuki.getByRole('dialog').waitFor({ state: 'detached' });

  await messageWith(greta, 'The map has fourteen balconies').click({ button: 'right' });
  // Yuki could edit the hashtags of this message, but greta isn't offered the menu item.
  expect(await greta.getByRole('menuitem', { name: 'Edit hashtags' }).count()).toBe(0);
  await greta.getByRole('menuitem', { name: 'Select messages' }).click();
  await greta.getByRole('button', { name: 'Dialog', exact: true }).click();
  const editor = greta.getByRole('dialog');
  await editor.getByRole('textbox', { name: 'Title' }).fill('Balconies');
  // The picture is drawn in memory and handed to the file input as a buffer, so no file on disk is
  // needed.
  const picture = { name: 'map.png', mimeType: 'image/png', buffer: Buffer.from(drawPortrait('a1b2c3d4e5f6')) };
  await editor.locator('input[type=file]').setInputFiles(picture);
  await greta.getByRole('button', { name: 'Apply crop' }).click();
  await editor.getByRole('button', { name: 'Create', exact: true }).click();
  await greta.waitForURL(/\/dialogs\/[0-9a-f]{64}$/);
  const band = yuki.getByRole('button', { name: /^Dialog: Balconies, 1 message/ });
  await band.click({ button: 'right' });
  // The colour isn't part of any accessible name, so the band is found by the style variable that
  // it sets.
  const coloured = yuki.locator('[style*="--dialog-band"]');
  expect(await coloured.count()).toBe(1);
  await yuki.getByRole('menuitem', { name: "Don't highlight" }).click();
  await coloured.waitFor({ state: 'detached' });

  // Publishes forged entries directly, with timestamps before there was anything to change.
  const [lin, source] = [memberNamed('lin'), mainChat().split('/').at(-1)!];
  const dialogId = greta.url().split('/').at(-1)!;
  // The attribute may be on the message's row itself or on an element inside it. The second lookup
  // runs only if the row has none.
  const id = (await map.getAttribute(EVENT_ID)) ?? (await map.locator(`[${EVENT_ID}]`).getAttribute(EVENT_ID));
  // An hour ago is before the dialog was created. An app that simply applied entries in order of
  // time would meet these before the real ones.
  const hourAgoMs = Date.now() - 3_600_000;
  // Every entry is written by lin. Only the author claimed inside the content varies.
  const forge = async (content: Readonly<Record<string, unknown>>, ms?: number) =>
    publish(relayUrl(), await writeAppData(seededCommunity([relayUrl()]), lin, APP_DATA.dialogs, content, ms));
  // Tries four deletions: lin claims the dialog as his own or names its real author, each with the
  // early timestamp and without it.
  for (const author of [lin, memberNamed('greta')]) {
    await forge({ type: 'delete-dialog', dialogId, dialogAuthor: author.pubkey }, hourAgoMs);
    await forge({ type: 'delete-dialog', dialogId, dialogAuthor: author.pubkey });
  }
  // Uses the ID of greta's dialog with another title and no messages, as if lin had created it
  // first.
  const taken = { id: dialogId, title: 'Mine now', messages: [], topicIds: [], tags: [] };
  await forge({ type: 'dialog', dialog: taken }, hourAgoMs);
  for (const author of [lin, memberNamed('yuki')]) {
    await forge({ type: 'message-tags', source, id, messageAuthor: author.pubkey, tags: ['spam'] });
  }

  // A valid change arrives after all of them.
  await greta.getByRole('button', { name: 'Edit dialog' }).click();
  await editor.getByRole('textbox', { name: 'Title' }).fill('All balconies');
  await editor.getByRole('button', { name: 'Save' }).click();
  await yuki.getByRole('link', { name: 'Dialogs' }).click();
  // Finding the card under its new title shows that the dialog was neither deleted nor taken over.
  const card = yuki.getByRole('article', { name: 'All balconies' });
  // The page makes a "blob:" address from data that it already holds, so this image appears only
  // once the picture has been loaded.
  await card.locator('img[src^="blob:"]').first().waitFor();
  const search = yuki.getByRole('searchbox', { name: 'Search dialogs, topics and hashtags' });
  const tagged = yuki.getByRole('region', { name: 'Messages with this hashtag' });
  await search.fill('#spam');
  // The forged hashtag must find nothing, whichever author it claimed for the message.
  await tagged.getByText('No matching messages in loaded history.').waitFor();
  await search.fill('#maps');
  await tagged.getByRole('button', { name: /fourteen balconies/ }).waitFor();
  // No hashtag was typed for the dialog itself, but its card must be listed for this search as
  // well.
  await card.waitFor();
});

test('readers see the definitions of words, except those by a blocked member', async () => {
  const [bob, lin] = await Promise.all([arrive('bob'), arrive('lin')]);
  // Returns a locator and not a fixed element, so the result still works after the dialog has been
  // closed and opened again.
  const openDefinitions = async (page: Page) => {
    await page.getByRole('button', { name: 'More options' }).first().click();
    await page.getByRole('menuitem', { name: 'Definitions' }).click();
    return page.getByRole('dialog', { name: 'Definitions' });
  };
  const own = await openDefinitions(bob);
  const add = async (term: string, meaning: string) => {
    await own.getByRole('textbox', { name: 'Term' }).fill(term);
    await own.getByRole('textbox', { name: 'Definition' }).fill(meaning);
    await own.getByRole('button', { name: 'Add definition' }).click();
    // Waits until the definition is listed, so that the next one isn't typed into a form that is
    // still being saved.
    await own.getByText(meaning).waitFor();
  };
  await own.getByRole('checkbox').check();
  await add('azimuth', 'The direction along the horizon');
  // The first definition went into the dictionary that was preselected. The second is meant for
  // this chat only.
  await own.getByRole('combobox', { name: 'Dictionary' }).click();
  await bob.getByRole('option', { name: 'This chat' }).click();
  await add('the ridge', 'The hills in the north');
  await own.getByRole('button', { name: 'Close' }).click();
  const composer = bob.getByRole('textbox', { name: 'Message #Chat' });
  await composer.fill('Mind the azimuth');
  await composer.press('Enter');

  // The message was sent as plain text. On lin's page, the defined word in it becomes a button
  // that shows the meaning.
  await messageWith(lin, 'Mind the azimuth').getByRole('button', { name: 'azimuth' }).click();
  await lin.getByText('The direction along the horizon').waitFor();
  await lin.keyboard.press('Escape');
  const shared = await openDefinitions(lin);
  await shared.getByText('The hills in the north').waitFor();
  // Lin can read bob's definitions but not edit them. They are already listed at this point, so a
  // count of 0 isn't just an unfinished list.
  expect(await shared.getByRole('button', { name: 'Edit' }).count()).toBe(0);

  // Messages of a user whom she has blocked aren't shown.
  await lin.keyboard.press('Escape');
  await lin.getByRole('article').getByRole('button', { name: 'Bob Lindqvist' }).last().click();
  await lin.getByRole('button', { name: 'More actions' }).click();
  await lin.getByRole('menuitem', { name: 'Moderation' }).click();
  await lin.getByRole('menuitem', { name: 'Block person' }).click();
  await lin.getByText("You won't see this person anymore.").waitFor();
  await lin.keyboard.press('Escape');
  await openDefinitions(lin);
  // Makes sure that the dialog is open again. Without this, the count below would be 0 simply
  // because nothing was shown yet.
  await shared.getByRole('textbox', { name: 'Term' }).waitFor();
  await expect.poll(() => shared.getByText('The hills in the north').count()).toBe(0);
});
