// Previews in messages: quoted events and web pages.
import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { safeNaddrEncode, safeNeventEncode } from '#src/core/nostr/nip19.ts';
import { drawPortrait } from '../../network/portrait.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { openBrowser } from '../support/open-browser.ts';
import { startOwnRelays } from '../support/own-relays.ts';
import { member, pageFaults, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

/**
 * Counted in seconds, the unit of `created_at` in Nostr events, while `Date.now()` gives
 * milliseconds.
 */
const HOUR = 3_600;
/** Hosts that the previews of the main chat contact automatically. */
const MAIN_CHAT_HOSTS = ['icons.ostrel.example'];
/**
 * The answer to every request for GitHub's API in `arrive`, whatever its path. The first test
 * looks for the description as exact text, so a change here has to be repeated there.
 */
const REPOSITORY = {
  full_name: 'rooftop/kettle',
  description: 'Reads the weather from the sound of water.',
  owner: { login: 'rooftop' },
  stargazers_count: 1234,
  forks_count: 56,
  language: 'Python',
};

let browser: Browser;
/**
 * Replaced before each test, so events and uploads of one test don't reach the next. The browser
 * is shared by all tests, and only its contexts are closed in between.
 */
let network: Awaited<ReturnType<typeof startOwnRelays>>;

beforeAll(async () => {
  browser = await openBrowser();
});
afterAll(() => browser.close());
// Prepares the whole conversation before a page opens. The quoted events come first because a
// quote needs the id of a signed event. They go to one relay, while the chat messages that point
// to them go to all.
beforeEach(async () => {
  network = await startOwnRelays();
  // Makes a picture from two characters repeated 32 times, so `a1` becomes a string of 64
  // characters, and uploads it in Alice's name. The result is the address that `imeta` puts into
  // its tag.
  const picture = (digits: string) =>
    network.media.put(new Uint8Array(drawPortrait(digits.repeat(32))), 'image/png', member('alice').pubkey);
  const imeta = (url: string) => ['imeta', `url ${url}`, 'm image/png', 'dim 640x640', 'alt A face'];
  const note = publish('greta', 1, 'In my day we *listened* to the wind.\n\nIt had more to say.');
  // Forty lines are enough for the card to cut the note, which gives the first test its `Show
  // more` button.
  const long = publish('jules', 1, Array.from({ length: 40 }, (_, line) => `Line ${line + 1}`).join('\n'));
  // The card doesn't show all six pictures. The tests look for `+2`, the number of those left out.
  const album = publish('alice', 20, '', [
    ['title', 'Six mornings'],
    ...['a1', 'b2', 'c3', 'd4', 'e5', 'f6'].map((digits) => imeta(picture(digits))),
  ]);
  // The returned event isn't needed, since the link to it is built from kind, author and
  // identifier instead of the id. The `identifier` below therefore has to equal the `d` tag, here
  // `kettle`.
  publish('jules', 30_023, 'A long text', [
    ['d', 'kettle'],
    ['title', 'Fifty-five knots and a ladder'],
    ['summary', 'Three pages, one photograph, no advertising.'],
  ]);
  const article = { kind: 30_023, pubkey: memberNamed('jules').pubkey, identifier: 'kettle' };
  // The tests find each message by its first words through `messageOf`, so these words must differ
  // from line to line. The last text is also a signal: `arrive` waits for it before a test goes
  // on.
  const lines = [
    `Greta said it\nnostr:${quote(note)}`,
    `Jules went on\nnostr:${quote(long)}`,
    `Look at these\nnostr:${quote(album)}`,
    `The newsletter\nnostr:${safeNaddrEncode(article)}`,
    `Nobody has this\nnostr:${safeNeventEncode({ id: 'ab'.repeat(32) })}`,
    'Read this\nhttps://weather.example/roof',
    'And build this\nhttps://github.com/rooftop/kettle',
    'A page that says nothing\nhttps://silent.example/page',
    'Watch this\nhttps://youtu.be/dQw4w9WgXcQ?t=90',
    'That was all.',
  ];
  // Dates the messages one second apart, so that they sort in the order of `lines`. With ten
  // lines, the first is ten seconds old and the last one second.
  const messages = lines.map((text, at) => ({ text, ms: Date.now() - (lines.length - at) * 1000 }));
  const wraps = await writeMessages('chat', messages);
  for (const relay of network.relays) relay.add(...wraps);
});
// The pages go first, so that none of them is still using the network when it closes.
afterEach(async () => {
  await Promise.all(browser.contexts().map((context) => context.close()));
  await network.close();
});

/**
 * Signs an event as a seeded member and adds it to the first relay only. It is dated five hours
 * back, well before the chat messages that quote it. `network` must be started before this is
 * called.
 */
function publish(author: MemberName, kind: number, content: string, tags: string[][] = []): NostrEvent {
  const createdAt = Math.floor(Date.now() / 1000) - 5 * HOUR;
  const event = memberNamed(author).sign({ kind, content, tags, created_at: createdAt });
  network.relays[0]!.add(event);
  return event;
}

/**
 * Includes the author next to the id. The link to the unknown event in `lines` has the id alone,
 * so both forms occur.
 */
const quote = ({ id, pubkey }: NostrEvent) => safeNeventEncode({ id, author: pubkey });

/**
 * Matches part of the text and ignores case, so several articles can fit. Where a text occurs more
 * than once, the caller has to add `first()`, because Playwright refuses to act on several
 * elements.
 */
const messageOf = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });

/** Signs in as Alice, and records the external URLs that her page requests. */
async function arrive(options: BrowserContextOptions) {
  const device = await network.openDevice(browser, options);
  const called: string[] = [];
  // Set on the device before its first page opens, so that no early request is missed. Requests
  // with other schemes than `https:` pass through and aren't recorded.
  await device.route(/^https:/, (route) => {
    const url = route.request().url();
    // Recorded before the outcome is decided, so an aborted request still counts as contact with
    // its host.
    called.push(url);
    return url.startsWith('https://api.github.com/') ? route.fulfill({ json: REPOSITORY }) : route.abort();
  });
  const page = await device.newPage();
  await signIn(page, member('alice').nsec);
  await messageOf(page, 'That was all.').waitFor({ timeout: 120_000 });
  return { page, called };
}

/**
 * Searches one message only, so the same words in another card don't count. It works as an
 * assertion without `expect`: if the text doesn't appear, the wait fails with a timeout.
 */
const shown = (page: Page, text: string, content: string) =>
  messageOf(page, text).getByText(content, { exact: true }).waitFor();

test('cards show quoted events and linked pages, and contact only the services that the links need', async () => {
  const { page, called } = await arrive({ viewport: { width: 1440, height: 900 } });
  await shown(page, 'Read this', 'How a kettle became part of a weather station');
  // Checked after another card has shown its preview. An empty list then means that the GitHub
  // card is waiting for a click, and not that the page hasn't started yet.
  expect(called.filter((url) => url.includes('github'))).toEqual([]);
  await messageOf(page, 'And build this').getByRole('button', { name: 'Load previews' }).click();
  await shown(page, 'And build this', 'Reads the weather from the sound of water.');
  const film = messageOf(page, 'Watch this');
  await film.getByRole('button', { name: 'Play video' }).waitFor();
  expect(called.filter((url) => url.includes('nocookie'))).toEqual([]);
  await film.getByRole('button', { name: 'Play video' }).click();
  // The `t=90` of the shared link has become `start=90`, so the film starts at the same place. The
  // check polls because the click can return before the player is requested.
  await expect.poll(() => called).toContain('https://www.youtube-nocookie.com/embed/dQw4w9WgXcQ?autoplay=1&start=90');

  await messageOf(page, 'Jules went on').getByRole('button', { name: 'Show more' }).click();
  await shown(page, 'Greta said it', 'Greta Holm');
  await shown(page, 'The newsletter', 'Fifty-five knots and a ladder');
  // The id is `ab` repeated 32 times, and no such event was published. The card first reports this
  // for the member's own relays, then for the wider search that the button starts.
  await shown(page, 'Nobody has this', "This event isn't on your relays.");
  await messageOf(page, 'Nobody has this').getByRole('button', { name: 'Ask others' }).click();
  await shown(page, 'Nobody has this', "Couldn't load event abababababab…");
  await messageOf(page, 'Look at these').getByText('+2').click();
  await page.getByRole('dialog', { name: 'Pictures' }).waitFor();
  await page.keyboard.press('Escape');
  // Reduces the requests to distinct, sorted hosts, so repeated requests and the order in which
  // cards load make no difference.
  const hosts = () => [...new Set(called.map((url) => new URL(url).host))].toSorted();
  // The list must match exactly, so one unexpected host fails the test. `weather.example` and
  // `silent.example` are linked in the chat too, but the page itself must not contact them.
  await expect.poll(hosts).toEqual(['api.github.com', ...MAIN_CHAT_HOSTS, 'www.youtube-nocookie.com'].toSorted());
});

test('message cards fit on a phone', async () => {
  const { page } = await arrive({
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  });
  await shown(page, 'Read this', 'How a kettle became part of a weather station');
  expect(await pageFaults(page)).toEqual([]);
  await messageOf(page, 'Look at these').scrollIntoViewIfNeeded();
  await messageOf(page, 'Look at these').getByText('+2').waitFor();
  // Above zero if the content is wider than the screen, which would let the page scroll sideways.
  const overflow = await page.evaluate(() => document.documentElement.scrollWidth - innerWidth);
  expect(overflow).toBeLessThanOrEqual(0);
});

test('a channel shows a card for each kind of event, and loads external images only on request', async () => {
  const { page, called } = await arrive({ viewport: { width: 1440, height: 900 } });
  await page.getByRole('link', { name: /^show-and-tell/ }).click();
  await messageOf(page, 'I painted the program').first().getByRole('button', { name: 'Try this theme' }).waitFor();
  await messageOf(page, 'You can have ours').first().getByRole('button', { name: 'Add 3 emojis' }).waitFor();
  await messageOf(page, 'The yagi is up again').getByRole('button', { name: 'yagi' }).click();
  await page.getByRole('dialog', { name: 'yagi' }).getByText('An antenna like a fishbone').waitFor();
  await page.keyboard.press('Escape');
  const keeper = messageOf(page, 'Talk to him if you miss the sea');
  await shown(page, 'It is all in the chat', 'Community channel');
  await messageOf(page, 'Bring your friends').getByRole('button', { name: 'Open' }).waitFor();
  await keeper.getByRole('button', { name: 'View character card: The lighthouse keeper' }).click();
  await page.getByRole('dialog').getByText('It burns whale oil, or so he says.').waitFor();
  await page.keyboard.press('Escape');

  const mast = page.getByRole('group', { name: 'The new mast' });
  await mast.getByRole('button', { name: 'Going', exact: true }).click();
  // Holds only if Alice's answer is counted and nobody else has accepted before.
  await mast.getByText('1 going').waitFor();
  await messageOf(page, 'And its newest issue').getByText('No. 7').waitFor();
  await messageOf(page, 'The magazine').getByText('2 issues').waitFor();
  await shown(page, 'The code has a home now', 'Puts weather pictures upright again.');
  const box = messageOf(page, 'I hid something');
  await box.getByRole('button', { name: 'Show hint' }).click();
  await box.getByText('Under the rock').waitFor();

  const deck = messageOf(page, 'My deck for the next storm');
  await deck.getByText('34 cards').waitFor();
  const hosts = () => [...new Set(called.map((url) => new URL(url).host))].toSorted();
  // Ignores the requests of the main chat. Here only the fonts of the magazines are loaded.
  const own = () => hosts().filter((host) => !MAIN_CHAT_HOSTS.includes(host));
  // Compared before the deck switches to `Visual`. If the deck's picture host had been contacted
  // without that click, this exact list would already fail.
  await expect.poll(own).toEqual(['fonts.ostrel.example']);
  await deck.getByRole('button', { name: 'Visual' }).click();
  await expect.poll(hosts).toContain('api.scryfall.com');
});

test('after a reload, messages with cards keep the height of their first frame', async () => {
  const { page } = await arrive({ viewport: { width: 1440, height: 900 } });
  // Runs before and after the reload. The second time, it keeps the measuring going until these
  // three cards have their content, so that late growth is recorded as well.
  const cards = async () => {
    await page.getByRole('button', { name: 'View character card: The lighthouse keeper' }).waitFor();
    await page.getByRole('group', { name: 'The new mast' }).waitFor();
    await shown(page, 'It is all in the chat', 'Community channel');
  };
  await page.getByRole('link', { name: /^show-and-tell/ }).click();
  await cards();
  // An init script runs before the page's own scripts at each later navigation, so even the first
  // frame after the reload is measured. It is added after the first visit, which therefore isn't
  // recorded.
  await page.addInitScript(() => {
    const heights: Record<string, number[]> = {};
    Object.assign(globalThis, { heights });
    const measure = () => {
      for (const row of document.querySelectorAll<HTMLElement>('#root [data-event-id]')) {
        const { bottom, height } = row.getBoundingClientRect();
        const known = (heights[row.dataset.eventId!] ??= []);
        // Stores a height only if it differs from the last one. A steady row has one entry, while
        // a row that grows from 80 to 120 pixels has `[80, 120]`. Rows that lie entirely above the
        // view are ignored.
        if (bottom > 0 && known.at(-1) !== height) known.push(height);
      }
      requestAnimationFrame(measure);
    };
    measure();
  });
  await page.reload();
  await cards();
  const heights = await page.evaluate(() => Object.values((globalThis as unknown as { heights: number[][] }).heights));
  // Without this, an empty record would pass the next check.
  expect(heights.length).toBeGreaterThan(3);
  expect(heights.filter(({ length }) => length > 1)).toEqual([]);
});
