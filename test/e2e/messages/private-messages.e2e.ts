// Direct messages between members on their own devices, and from a stranger.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { Person } from '#src/dm/person.fixture.ts';
import { drawPortrait } from '../../network/portrait.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { openMemberPages } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';
import { member, pickFiles, signIn, typeUntilSeen } from '../support/steps.ts';

const { openPage, relayUrl } = openMemberPages({ inOwnCommunity: true });

/** Signs in and opens the direct messages. */
async function arrive(name: string): Promise<Page> {
  const page = await openPage({ reducedMotion: 'no-preference' });
  await signIn(page, member(name).nsec);
  // The pattern is open at its end, so the link is also found if its name goes on after these
  // words.
  await page.getByRole('link', { name: /^Direct messages/ }).click();
  await page.getByRole('heading', { name: 'Messages' }).waitFor();
  return page;
}

const list = (page: Page) => page.getByRole('complementary');
/**
 * A string matches any part of the link's name, while a pattern with ^ also fixes what the name
 * starts with. The tests use such patterns to check the name, the last message and the unread mark
 * in one go.
 */
const rowOf = (page: Page, name: string | RegExp) => list(page).getByRole('link', { name });
const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
/**
 * The search is limited to the conversation, so the preview of the same text in the list can't be
 * mistaken for the message.
 */
const messageOf = (page: Page, text: string) => conversation(page).getByRole('article').filter({ hasText: text });
const composer = (page: Page) => page.getByRole('textbox', { name: /^Message / });

/**
 * Returns once the message is shown on the sender's own page, which says nothing about its arrival
 * elsewhere; the tests wait for that on the other pages. The first match is enough, since a reply
 * that quotes the text matches as well.
 */
async function say(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await composer(page).press('Enter');
  await messageOf(page, text).first().waitFor();
}

async function choose(page: Page, name: string, item: string): Promise<void> {
  await rowOf(page, name).click({ button: 'right' });
  await page.getByRole('menuitem', { name: item }).click();
}

/**
 * Opens a conversation with one or more people by their displayed names. A single name leads
 * straight to the conversation when it is picked, while several are collected in a new group,
 * which has to be started at the end. The names become part of a pattern, so they must not contain
 * characters with a meaning there.
 */
async function startWith(page: Page, ...names: readonly string[]): Promise<void> {
  await list(page).getByRole('button', { name: 'New message' }).click();
  if (names.length > 1) await page.getByRole('button', { name: /^New group/ }).click();
  const field = page.getByRole('searchbox', { name: /^Search a name/ });
  for (const name of names) {
    await field.fill(name);
    // Enter picks from the results, so the wanted person has to be among them first. Otherwise it
    // could act on the results for the previous name.
    await page
      .locator('main')
      .getByRole('button', { name: new RegExp(`^${name}`) })
      .waitFor();
    await field.press('Enter');
  }
  if (names.length > 1) await page.getByRole('button', { name: 'Start' }).click();
  await composer(page).waitFor();
}

test('two members can exchange direct messages, which are still there after a reload', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  await startWith(alice, 'Bob');
  await say(alice, 'Is the ladder back?');
  // The name of the row is made of the sender, the last message and the unread mark, in this
  // order. Bob's page was open before the message was sent, so the row appears without a reload.
  await rowOf(bob, /^Alice Is the ladder back\? Unread messages/).click();
  await expect.poll(() => rowOf(bob, /Unread messages/).count()).toBe(0);

  await messageOf(bob, 'Is the ladder back?').hover();
  await bob.getByRole('button', { name: 'Reply' }).first().click();
  // The misspelling is corrected below. Neither spelling is a part of the other, so each locator
  // finds just its own version of the message.
  await say(bob, 'Since this mornig');
  await messageOf(alice, 'Since this mornig').getByText('Is the ladder back?').waitFor();
  // ArrowUp in the empty composer opens the last message for editing. The field is then looked up
  // within the conversation instead of by the composer's name, and fill fails unless it finds
  // exactly one.
  await composer(bob).press('ArrowUp');
  await conversation(bob).getByRole('textbox').fill('Since this morning');
  await bob.keyboard.press('Enter');
  // Until the original is deleted, both are shown, and then the edited one moves.
  await messageOf(alice, 'Since this mornig').waitFor({ state: 'detached' });
  const corrected = messageOf(alice, 'Since this morning');
  await corrected.hover();
  await corrected.getByRole('button', { name: '❤️' }).click();
  // On Bob's page the name of the button may hold more than the heart, hence the pattern.
  await messageOf(bob, 'Since this morning').getByRole('button', { name: /❤️/ }).first().waitFor();

  await typeUntilSeen(composer(alice), bob);
  await alice.getByRole('button', { name: 'More options' }).first().click();
  await alice.getByRole('menuitem', { name: 'Disappearing messages' }).hover();
  await alice.getByRole('menuitemradio', { name: '1 day' }).click();
  await bob.getByText('Alice set disappearing messages to 1 day.').waitFor();

  // After the reload nothing is left in the page's memory, so the correction and the reaction have
  // to come from what was stored or is fetched again. The preview in the list must show the
  // corrected text too.
  await bob.reload();
  await messageOf(bob, 'Since this morning').getByRole('button', { name: /❤️/ }).first().waitFor();
  await rowOf(bob, /^Alice Since this morning/).waitFor();
});

test('four members can chat in a group, which each of them sees with the names of the others', async () => {
  const [ines, tomas, yuki, farid] = await Promise.all(['ines', 'tomas', 'yuki', 'farid'].map((name) => arrive(name)));
  // Elements taken from an array by position may be undefined for the type checker. The check
  // narrows all four to pages.
  if (!ines || !tomas || !yuki || !farid) throw new Error('somebody is missing');
  await startWith(ines, 'Tomáš', 'Yuki', 'Farid');
  await say(ines, 'Film night at mine');
  for (const page of [tomas, yuki, farid]) {
    // Between the name of the sender and the text there is room for the names of the other
    // members, which differ from page to page.
    await rowOf(page, /Inês Duarte.*Film night at mine/).click();
    await messageOf(page, 'Film night at mine').waitFor();
  }
  await pickFiles(tomas, {
    name: 'poster.png',
    mimeType: 'image/png',
    buffer: Buffer.from(drawPortrait('tomas')),
  });
  await composer(tomas).fill('This one?');
  await tomas.getByRole('button', { name: 'Send message' }).click();
  // Avatars are smaller than this.
  const isShown = (pictures: Element[]) =>
    pictures.some((picture) => (picture as HTMLImageElement).naturalWidth > 0 && picture.clientWidth > 60);
  // evaluateAll doesn't wait and hands over an empty list while there are no pictures. That gives
  // false, so the poll goes on until a picture has loaded and is wider than 60 pixels.
  await expect.poll(() => messageOf(farid, 'This one?').locator('img').evaluateAll(isShown)).toBe(true);
  await farid.keyboard.press('Control+k');
  await farid.getByRole('combobox').fill('This one');
  const found = farid.getByRole('option', { name: /This one\?/ });
  await found.waitFor();
  // This message came with a file. The search result should show its words and no web address.
  expect(await found.textContent()).not.toContain('http');
  await farid.keyboard.press('Escape');
  await say(farid, 'I bring the long cable');
  await Promise.all([ines, tomas, yuki].map((page) => messageOf(page, 'I bring the long cable').waitFor()));
});

test('a message by a community member is no request, and a message link works for its participants', async () => {
  // With their secret keys, the test can sign and write as these two members without a page.
  const [farid, lin] = (['farid', 'lin'] as const).map((name) => new Person([], memberNamed(name).secretKey));
  // Kind 3 is a contact list, and one without tags follows nobody. So if Farid's message isn't
  // treated as a request, that can't be because Lin follows him. It is published before Lin signs
  // in.
  const nobody = { kind: 3, tags: [], content: '', created_at: now() };
  await publish(relayUrl(), await lin!.signer.signEvent(nobody));
  const [from, to] = await Promise.all([arrive('farid'), arrive('lin')]);
  await startWith(from, 'Lin');
  await say(from, 'The ladder is in the yard');
  await rowOf(to, /^Farid.* The ladder is in the yard Unread messages/).waitFor();
  // count doesn't wait. The zero means something because the message has already been seen in the
  // ordinary list.
  expect(
    await list(to)
      .getByRole('button', { name: /^Message requests/ })
      .count(),
  ).toBe(0);

  await messageOf(from, 'The ladder is in the yard').click({ button: 'right' });
  await from.getByRole('menuitem', { name: 'Copy message link' }).click();
  const link = await from.evaluate(() => navigator.clipboard.readText());
  // Forty later messages push the first one far up, so that following the link has to move the
  // conversation to it.
  const steps = Array.from({ length: 40 }, (_, at) =>
    farid!.rumor([lin!], { content: `Step ${at}`, createdAt: now() }),
  );
  // The messages are published one at a time, so they reach the relay in the order of their
  // numbers.
  for (const step of steps) await publish(relayUrl(), await farid!.dm(lin!, step));
  // If both had the same second, the link could be sorted above them.
  await expect.poll(now).toBeGreaterThan(steps[0]!.created_at);
  await composer(from).fill(link);
  await composer(from).press('Enter');
  await rowOf(to, /^Farid/).click();
  await to.getByRole('link', { name: /Direct message.*The ladder is in the yard/ }).click();
  await to.waitForURL(/\/dm\/[^/]+\/m\//);
  // The row counts as visible if all of it is within the window. In a window 900 high, a row from
  // 860 to 920 is not, since its bottom is too low.
  const isOnScreen = (row: Element) => {
    const { bottom, top } = row.getBoundingClientRect();
    return top >= 0 && bottom <= innerHeight;
  };
  // Farid's link shows the same text in a later message, so the first match is the message that
  // the link leads to.
  await expect.poll(() => messageOf(to, 'The ladder is in the yard').first().evaluate(isOnScreen)).toBe(true);

  await list(to).getByRole('button', { name: 'Search conversations' }).click();
  await to.getByPlaceholder('Search messages or people…').fill('ladder');
  await rowOf(to, /ladder/).click();
  await to.waitForURL(/\/dm\/[^/]+\/m\//);
});

test('a stranger’s message is a request, and loads no media until the user replies', async () => {
  const relay = relayUrl();
  // Unlike the other people in these tests, this one isn't built from a member's key.
  const stranger = new Person();
  const picture = 'https://watching.example/pixel.png';
  // The reader is built from the member's key so that the stranger can address the message to
  // them.
  const send = async (name: MemberName, content: string) => {
    const reader = new Person([], memberNamed(name).secretKey);
    await publish(relay, await stranger.dm(reader, stranger.rumor([reader], { content })));
  };
  // The same address is used for the avatar, the banner and the text of the message, so a request
  // from any of these places would be noticed.
  const profile = JSON.stringify({ name: 'Mallory', picture, banner: picture });
  await publish(relay, await stranger.signer.signEvent({ kind: 0, tags: [], content: profile, created_at: now() }));
  await send('greta', `Look at this ${picture}`);

  const greta = await arrive('greta');
  const asked: string[] = [];
  // The listener stays with the page when it is reloaded, so requests made during the second load
  // are collected too.
  greta.on('request', (request) => asked.push(request.url()));
  await list(greta)
    .getByRole('button', { name: /^Message requests/ })
    .click();
  await rowOf(greta, /^Mallory/).click();
  await messageOf(greta, 'Look at this').waitFor();
  await greta.getByText("Mallory isn't someone you follow").waitFor();
  await conversation(greta).getByRole('button', { name: 'Load' }).waitFor();
  // Until the page knows the user's contacts, everybody counts as a stranger.
  await greta.reload();
  await messageOf(greta, 'Look at this').waitFor();
  await greta.getByText("Mallory isn't someone you follow").waitFor();
  // Comparing the addresses with an empty list, instead of counting them, makes a failure show
  // what was requested.
  expect(asked.filter((url) => url.includes('watching.example'))).toEqual([]);

  // Replying accepts the request: the conversation moves from the requests to the ordinary list,
  // with the reply as its preview.
  await say(greta, 'Who are you?');
  await list(greta).getByRole('heading', { name: 'Messages' }).waitFor();
  await rowOf(greta, /^Mallory Who are you/).waitFor();
  await greta.getByRole('button', { name: 'More options' }).first().click();
  await greta.getByRole('menuitem', { name: 'Moderation' }).click();
  await greta.getByRole('menuitem', { name: 'Block person' }).click();
  await greta.getByRole('alertdialog').getByRole('button', { name: 'Block' }).click();
  await greta.getByText('Select a conversation').waitFor();
  await expect.poll(() => rowOf(greta, /^Mallory/).count()).toBe(0);
  // The conversation's address contains the other person's npub, so it must be gone from the URL
  // as well after the block.
  expect(greta.url()).not.toContain(safeNpubEncode(stranger.pubkey));
});

test('a pinned conversation comes first, and a closed one returns with the next message', async () => {
  const [sven, amara] = await Promise.all([arrive('sven'), arrive('amara')]);
  // Amara is written to last, so by time alone she would come before Lin. Only then does Lin's
  // first place show that pinning works.
  await startWith(sven, 'Lin');
  await say(sven, 'Hello Lin');
  await startWith(sven, 'Amara');
  await say(sven, 'Hello Amara');
  await choose(sven, 'Lin', 'Pin');
  await list(sven).getByRole('heading', { name: 'Pinned' }).waitFor();
  expect(await list(sven).getByRole('link').first().textContent()).toContain('Lin');
  await sven.keyboard.press('Control+k');
  // The quick search must list the pinned conversation first as well.
  await expect.poll(() => sven.getByRole('option').first().textContent()).toContain('Lin');
  await sven.keyboard.press('Escape');

  await choose(sven, 'Amara', 'Close DM');
  await sven.getByText('Select a conversation').waitFor();
  // The row has to be gone before Amara writes. Otherwise the last wait couldn't tell a returned
  // conversation from one that was never closed.
  await expect.poll(() => rowOf(sven, /^Amara/).count()).toBe(0);
  await rowOf(amara, /^Sven/).click();
  await say(amara, 'Hello Sven');
  await rowOf(sven, /^Amara Obi Hello Sven/).waitFor();
});

/**
 * Nostr events count time in whole seconds, while Date.now counts milliseconds: 1999 becomes 1.
 * The constant may stand at the end because it is used inside tests, which run after the module
 * has been evaluated.
 */
const now = (): number => Math.floor(Date.now() / 1000);
