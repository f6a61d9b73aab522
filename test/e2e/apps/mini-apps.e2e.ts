// Mini-apps in a conversation: all members see the same state, even after they were offline.
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, inject, onTestFinished, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { encodeRelayForRoute } from '#src/core/config/relay-url.ts';
import { PRIVATE_CHANNEL } from '../../network/seed-conversation.ts';
import { openBrowser } from '../support/open-browser.ts';
import { on, openMemberDevice } from '../support/member-devices.ts';
import { DESK } from '../support/member-pages.ts';
import { startNetworkWithTools } from '../support/network-with-tools.ts';
import { setServers } from '../support/set-servers.ts';
import { storedEvents } from '../support/stored-events.ts';
import { composerMenu, enterKey, member } from '../support/steps.ts';

/**
 * Plays members who use the same mini-app on separate devices and compares what their app frames
 * show. A member arrives in a fresh context, sends a game as a message and launches it from the
 * card of that message. The longest path, shared by three tests, takes two members through being
 * offline, reloading and closing the app, and expects equal lists after each stage. Other tests
 * cover search results, a turn-based game, a ban and watching videos in direct messages. Most
 * tests use the common network, and the one with the ban starts its own.
 */
let browser: Browser;
beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
afterEach(async () => {
  // Closing the contexts discards the members' sign-ins and storage, while the browser stays open
  // for the next test.
  await Promise.all(browser.contexts().map((context) => context.close()));
});

/** Apps have URLs below the page's own, so the page is opened by the URL that allows them. */
async function arrive(name: string, address = inject('network').page): Promise<Page> {
  const options = { ...DESK, permissions: ['notifications'], reducedMotion: 'reduce' as const };
  const page = await (await browser.newContext(options)).newPage();
  await page.goto(address);
  await page.getByRole('button', { name: /^(Sign in|Enter OSTREL)$/ }).click();
  await enterKey(page, member(name).nsec);
  // The message box appears once the member is signed in and the channel is open, so callers can
  // write at once.
  await page.getByRole('textbox', { name: 'Message #Chat' }).waitFor();
  return page;
}

async function sendGame(page: Page, text: string, game = 'Shared list'): Promise<void> {
  await page.getByRole('textbox', { name: /^Message / }).fill(text);
  await composerMenu(page).click();
  await page.getByRole('menuitem', { name: 'Add game' }).click();
  // The search box must have the focus by itself when the picker opens. The name is typed in
  // capitals, so the search has to ignore case.
  await page.getByRole('searchbox', { name: 'Search games' }).and(page.locator(':focus')).fill(game.toUpperCase());
  await page.getByRole('button', { name: game }).click();
  await page.getByRole('button', { name: 'Send message' }).click();
}

/**
 * Finds a message by its text. Texts therefore contain the current time where the network is
 * shared, as a second match would make Playwright's strict locators fail.
 */
const card = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });
const app = (page: Page) => page.getByRole('region', { name: /^(Shared list|Logbook)$/ });
const list = (page: Page) => app(page).locator('iframe').contentFrame();
const entriesOf = (page: Page) => list(page).getByRole('listitem').allInnerTexts();

/** Waits until both see the same entries in the same order. */
async function untilBothSee(first: Page, second: Page, count: number): Promise<void> {
  // Yields the first list's length and whether both lists agree. Joining the entries makes their
  // order count: "Rope,Tea" and "Tea,Rope" have the same length but are not equal.
  const listBoth = async () => {
    const [hers, his] = await Promise.all([first, second].map(entriesOf));
    return [hers?.length, hers?.join() === his?.join()];
  };
  await expect.poll(listBoth, { timeout: 90_000 }).toEqual([count, true]);
}

/**
 * With `isFirst`, the question before the start must appear and is answered. Without it, the app
 * has to come up unasked, as after a reload or a second launch by the same member.
 */
async function start(page: Page, text: string, isFirst: boolean): Promise<void> {
  await card(page, text).getByRole('button', { name: 'Launch' }).click();
  if (isFirst) {
    const question = page.getByRole('alertdialog', { name: /^Start (Shared list|Logbook)\?$/ });
    // The member must be told about the name and the network address before the button is pressed.
    for (const seen of ['your name', /network address/]) await question.getByText(seen).waitFor();
    await question.getByRole('button', { name: 'Start' }).click();
  }
  await list(page).getByRole('textbox', { name: 'New entry' }).waitFor();
}

async function add(page: Page, entry: string): Promise<void> {
  await list(page).getByRole('textbox', { name: 'New entry' }).fill(entry);
  await list(page).getByRole('button', { name: 'Add' }).click();
}

/** "Shared list" reads all updates whenever there is a new one, and "Logbook" keeps those that it has received. */
async function shareList(first: Page, second: Page, text: string, game = 'Logbook'): Promise<void> {
  await sendGame(first, text, game);
  await start(first, text, true);
  await add(first, 'Rope');
  await start(second, text, true);
  await untilBothSee(first, second, 1);

  // Both members write while they are apart, so two updates have to cross once the connection is
  // back.
  await second.context().setOffline(true);
  await add(second, 'Lamp');
  await add(first, 'Tea');
  // Rope and Tea make two. Lamp is still held on the offline device, which proves that the members
  // were really apart.
  await expect.poll(() => entriesOf(first)).toHaveLength(2);
  await second.context().setOffline(false);
  await untilBothSee(first, second, 3);

  await first.reload();
  // The reloaded page has lost the running app, so the three entries must come from what was
  // stored or fetched.
  await start(first, text, false);
  await untilBothSee(first, second, 3);
  await app(second).getByRole('button', { name: 'Close app' }).click();
  await add(first, 'Oars');
  // Makes sure that the entry exists before the second member returns. That member's app was
  // closed when it was written and has to catch up.
  await expect.poll(() => entriesOf(first)).toHaveLength(4);
  await start(second, text, false);
  // Sooner than the conversation's regular refresh.
  await expect.poll(() => entriesOf(second), { timeout: 40_000 }).toHaveLength(4);
  await untilBothSee(first, second, 4);
  await app(second).getByRole('button', { name: 'Close app' }).click();
  await card(second, text).getByRole('button', { name: 'Launch' }).waitFor();
}

test('a mini-app in a channel shares its state, also after a member was offline', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  await shareList(alice, bob, `Who brings what at ${Date.now()}?`);
  // On a phone with an open keyboard, the message box must stay visible.
  const height = 420;
  await alice.setViewportSize({ width: 390, height });
  const textBox = alice.getByRole('textbox', { name: 'Message #Chat' });
  // The top of the text box must lie above 390 of the 420 pixels, which leaves at least 30 for the
  // box itself.
  await expect.poll(async () => (await textBox.boundingBox())?.y).toBeLessThan(height - 30);
  expect(await app(alice).isVisible()).toBe(true);
});

test('a mini-app started from search results writes only to its own private channel', async () => {
  const owner = await arrive('owner');
  const { communityId, mainChannelId, page } = inject('network');
  await owner.getByRole('link', { name: PRIVATE_CHANNEL.name }).first().click();
  await owner.getByRole('textbox', { name: `Message #${PRIVATE_CHANNEL.name}` }).waitFor();
  // The last part of the path is the channel's id, kept for comparison after the search.
  const channelId = new URL(owner.url()).pathname.split('/').at(-1)!;
  const text = `Who has the ${Date.now()} keys?`;
  await sendGame(owner, text);
  await card(owner, text).getByRole('button', { name: 'Launch' }).waitFor();

  // Moves to another channel first, so that the app is launched from a place to which it does not
  // belong.
  await owner.goto(`${page}/c/${communityId}/${mainChannelId}`);
  await owner.getByRole('button', { name: 'Search messages' }).click();
  await owner.getByRole('textbox', { name: 'Search messages' }).fill(text);
  await owner.keyboard.press('Enter');
  await start(owner, text, true);
  // Launching from the result must have led to the private channel, not stayed in the main one.
  expect(new URL(owner.url()).pathname.split('/').at(-1)).toBe(channelId);
  // The channel's message box keeps the keyboard focus until the pointer is over the app.
  await app(owner).locator('iframe').hover({ force: true });
  await add(owner, 'Under the mat');
  await expect.poll(() => entriesOf(owner)).toHaveLength(1);
  // Looks through the events stored on the device, where the entry is readable. Exactly one may
  // contain it, so a copy written to another channel would fail the test.
  const written = async () => (await storedEvents(owner)).filter(({ content }) => content.includes('Under the mat'));
  await expect.poll(written).toHaveLength(1);
  // The update is encrypted with the key of this channel.
  expect((await written())[0]?.tags).toContainEqual(['channel', channelId]);
});

test('a mini-app in a relay group shares its state, and a game shows the opponent’s pointer', async () => {
  await setServers('greta', inject('network').groups.relay);
  const pages = await Promise.all([arrive('owner'), arrive('greta')]);
  const { groups, page } = inject('network');
  for (const each of pages) await each.goto(`${page}/s/${encodeRelayForRoute(groups.relay)}/quayside`);
  await shareList(...pages, `Who rows at ${Date.now()}?`, 'Shared list');

  const text = `Who plays at ${Date.now()}?`;
  // With the list open, there is no room for the game picker.
  await pages[0].getByRole('button', { name: 'Minimize app' }).click();
  await sendGame(pages[0], text, 'Four in a row');
  const game = (each: Page) => each.getByRole('region', { name: 'Four in a row' }).locator('iframe').contentFrame();
  // Launches directly, since the helper waits for a list's text box, which this game lacks.
  for (const each of pages) await card(each, text).getByRole('button', { name: 'Launch' }).click();
  // The order matters: the first member finds no player and takes a seat, and the second must then
  // see someone waiting before joining.
  for (const [at, status] of ['Nobody plays yet.', /waits for you/].entries()) {
    await game(pages[at]!).getByText(status).waitFor();
    await game(pages[at]!).getByRole('button', { name: 'Play' }).click();
  }
  // Three moves, by the first, the second and again the first member, so the turn ends with the
  // second. Reversing makes a copy and leaves `pages` in order.
  for (const [mover, other] of [pages, pages.toReversed(), pages] as [Page, Page][]) {
    await game(mover).getByText('It is your turn.').waitFor();
    await game(mover).getByRole('button', { name: 'Column 4' }).hover();
    // The pointer must show on the other side before the click, while the move is still undecided.
    await game(other).locator('.aimed').waitFor();
    await game(mover).getByRole('button', { name: 'Column 4' }).click();
  }
  await game(pages[1]).getByText('It is your turn.').waitFor();
});

test('after a ban, a mini-app continues with new keys and without the banned member’s entries', async () => {
  // A ban changes who belongs to the community, so it must not happen in the network that other
  // tests use.
  const network = await startNetworkWithTools();
  onTestFinished(() => network.close());
  const [alice, bob, jules] = await Promise.all(
    ['alice', 'bob', 'jules'].map((name) => arrive(name, network.info.page)),
  );
  const text = 'Who brings what?';
  await sendGame(alice!, text);
  for (const page of [alice!, bob!, jules!]) await start(page, text, true);
  await add(alice!, 'Rope');
  await add(jules!, 'Junk');
  await untilBothSee(alice!, bob!, 2);

  const owner = await openMemberDevice(browser, network.info, 'owner');
  // Turns a failure into its message. The poll can then try again, and a timeout shows the latest
  // reason.
  const ban = () =>
    on(
      owner,
      ({ moderation }, target) => moderation.ban({ target, forceRotate: true }),
      member('jules').pubkey as Pubkey,
    ).then(
      () => 'banned',
      (error: Error) => error.message,
    );
  await expect.poll(ban, { timeout: 150_000 }).toBe('banned');
  await add(alice!, 'Tea');
  await add(bob!, 'Lamp');
  // Rope, Junk, Tea and Lamp were written, and three remain without the banned member's entry.
  await untilBothSee(alice!, bob!, 3);
  expect((await entriesOf(alice!)).join()).not.toContain('Junk');
});

test('a mini-app and "Watch together" work in direct messages', async () => {
  const [greta, yuki] = await Promise.all([arrive('greta'), arrive('yuki')]);
  for (const page of [greta, yuki]) await page.getByRole('link', { name: /^Direct messages/ }).click();
  await greta.getByRole('complementary').getByRole('button', { name: 'New message' }).click();
  const field = greta.getByRole('searchbox', { name: /^Search a name/ });
  await field.fill('Yuki');
  // Enter picks from the results, so the match has to be there before the key is pressed.
  await greta.locator('main').getByRole('button', { name: /^Yuki/ }).waitFor();
  await field.press('Enter');
  const text = `What do we need at ${Date.now()}?`;
  await greta.getByRole('textbox', { name: /^Message / }).fill(text);
  await greta.getByRole('textbox', { name: /^Message / }).press('Enter');
  await yuki
    .getByRole('complementary')
    .getByRole('link', { name: new RegExp(text.replace('?', '\\?')) })
    .click();
  await shareList(greta, yuki, `A list for ${Date.now()}`);

  const watching = (page: Page) => page.getByRole('region', { name: 'Watch together' });
  for (const page of [greta, yuki]) {
    await composerMenu(page).click();
    await page.getByRole('menuitem', { name: 'Watch together' }).click();
  }
  await watching(greta).getByRole('textbox', { name: 'YouTube or video link' }).fill('https://youtu.be/dQw4w9WgXcQ');
  await watching(greta).getByRole('button', { name: 'Add' }).click();
  await watching(yuki).getByText('Up next · 1').waitFor();
});
