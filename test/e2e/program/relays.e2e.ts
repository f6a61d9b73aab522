// Relays that fail: users should notice nothing, or as little as possible.
import { setTimeout } from 'node:timers/promises';
import { nsecEncode } from 'nostr-tools/nip19';
import { finalizeEvent, generateSecretKey } from 'nostr-tools/pure';
import type { BrowserContext, Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import { DATABASE_ID_KEY } from '#src/core/names/kv-prefixes.ts';
import { RELAY_COOLDOWNS_KEY } from '#src/core/names/storage-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from '#src/community/sync/list/list-access.ts';
import { Person } from '#src/dm/person.fixture.ts';
import type { RelayScript, TestRelay } from '../../network/relay.ts';
import { seededCommunity, writeTopic } from '../../network/seed-community.ts';
import { CHANNELS } from '../../network/seed-conversation.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { everythingStored } from '../support/everything-stored.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { chooseFromAccountMenu, enterKey, mainChat, member, openLogin, signIn } from '../support/steps.ts';
import { storedEvents } from '../support/stored-events.ts';
import { channelStream, controlStream, writeMessages } from '../support/written-messages.ts';

/**
 * Two messages a second. The user who missed them was last online nine minutes ago; relays refuse logins that are older
 * than ten minutes.
 */
const NEWS = Array.from({ length: 500 }, (_, at) => `News ${String(at).padStart(3, '0')}`);
/**
 * The news begin 500 × 0.5 = 250 seconds before the end and the last visit lies 540 seconds back,
 * so no message falls before that visit, and it stays under the limit of 600.
 */
const LAST_VISIT_MS = 9 * 60_000;

/**
 * The relays are shared by the tests in this file, so a script or an event from one test would
 * reach the next without the reset below.
 */
const { browser, network } = await openOwnRelays();
const devices: BrowserContext[] = [];

afterEach(async () => {
  // `splice(0)` empties the list while returning its devices, so none is closed twice. They close
  // before the reset, because an open page could still send something to the relays.
  await Promise.all(devices.splice(0).map((device) => device.close()));
  network.reset();
});

async function openDevice(): Promise<BrowserContext> {
  const device = await network.openDevice(browser);
  devices.push(device);
  return device;
}

/** Signs in on a new device, and waits for the chat. */
async function arrive(name: string): Promise<Page> {
  const page = await (await openDevice()).newPage();
  await signIn(page, member(name).nsec);
  await seesChat(page);
  return page;
}

const personNamed = (name: MemberName) => new Person([], memberNamed(name).secretKey);
/**
 * Without an argument, this removes the script, and the relays behave normally again.
 */
const scriptRelays = (script?: RelayScript) => network.relays.forEach((relay) => relay.script(script));
/**
 * Only writes the events. The caller decides which relays get them, and with that who can see
 * them.
 */
const bobSays = async (text: string) => writeMessages('chat', [{ text, ms: Date.now() }]);
const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
const seesChat = (page: Page) => conversation(page).getByText('The map has fourteen balconies').first().waitFor();
/** Waits for the text, and returns how often it is shown. */
async function countOf(page: Page, text: string): Promise<number> {
  // Waits for the first occurrence only, then counts at once; a duplicate that is visible by then
  // gives 2.
  await conversation(page).getByText(text).first().waitFor();
  return conversation(page).getByText(text).count();
}

test('a tab shows messages that another tab has received, also after a reload without any relay', async () => {
  const tab = await arrive('alice');
  const cutOffTab = await tab.context().newPage();
  // The route belongs to this page alone, so the first tab stays connected. Whatever is new here
  // must come through the browser, not from a relay.
  await cutOffTab.routeWebSocket(/^ws/, (socket) => void socket.close());
  await cutOffTab.goto(mainChat());
  await seesChat(cutOffTab);
  network.relays[0].add(...(await bobSays('The kettle is on.')));
  expect(await countOf(cutOffTab, 'The kettle is on.')).toBe(1);

  // With both relays down, the reloaded pages can show the message only if it was stored on the
  // device.
  scriptRelays({ down: true });
  for (const page of [tab, cutOffTab]) {
    await page.reload();
    await seesChat(page);
    expect(await countOf(page, 'The kettle is on.')).toBe(1);
  }
});

test('if the browser deletes the databases of an open page, the next page gets everything back, and only once', async () => {
  const [bob, ines] = [personNamed('bob'), personNamed('ines')];
  // Encrypts once and gives the same event to each relay, so the copies share one id.
  const writeToInes = async (content: string, createdAt = nowSeconds()) => {
    const wrap = await bob.dm(ines, bob.rumor([ines], { content, createdAt }), createdAt);
    for (const relay of network.relays) relay.add(wrap);
  };
  // Twenty days old, so the page must later read far back to recover it; recent events alone
  // wouldn't do.
  await writeToInes('Is the ladder yours?', nowSeconds() - 20 * 86_400);
  const page = await arrive('ines');
  // Collects the distinct channel ids from the tags. Their number shows whether the stored events
  // cover every channel with seeded lines, so that the snapshot below isn't taken halfway.
  const channelsOf = (events: readonly Rumor[]) =>
    new Set(events.flatMap(({ tags }) => tags.filter(([name]) => name === 'channel').map(([, id]) => id)));
  const written = CHANNELS.filter(({ lines }) => lines.length > 0).length;
  await expect.poll(async () => channelsOf(await storedEvents(page)).size).toBeGreaterThanOrEqual(written);
  await expect.poll(() => everythingStored(page)).toContain(DATABASE_ID_KEY);
  const before = await storedEvents(page);

  // As on a full disk.
  const { origin } = new URL(page.url());
  const browserTools = await page.context().newCDPSession(page);
  // Deletes only IndexedDB. Local storage stays, and so does the open page with everything it
  // holds in memory.
  await browserTools.send('Storage.clearDataForOrigin', { origin, storageTypes: 'indexeddb' });
  // Chromium never answers `indexedDB.databases()` if it is called during the deletion.
  const restored = () => Promise.race([everythingStored(page), setTimeout(2_000, '')]);
  // The key was stored before the deletion, so its return shows that the page has created a
  // database again.
  await expect.poll(restored).toContain(DATABASE_ID_KEY);
  const topic = await writeTopic(seededCommunity(network.relays.map(({ url }) => url)), 'balloons', 'how-to');
  const messages = await writeMessages('antennas', [{ text: 'It bends.', ms: Date.now() }]);
  // Newer events now enter the emptied database. If they made the program believe that it had read
  // everything up to them, the older ones would stay missing, which `missing` checks after the
  // reload.
  for (const relay of network.relays) relay.add(topic, ...messages);
  await writeToInes('Found it.');
  for (const text of ['balloons', 'It bends.', 'Found it.']) {
    await expect.poll(() => everythingStored(page)).toContain(text);
  }
  // By then, it would have stored how far it has read the relays.
  await setTimeout(6_000);

  // Counts the events that arrive over the page's sockets, also after later navigations, to
  // compare how much two visits read.
  let receivedCount = 0;
  page.on('websocket', (socket) =>
    socket.on('framereceived', ({ payload }) => {
      if (String(payload).startsWith('["EVENT"')) receivedCount++;
    }),
  );
  // Pages of returning users read the channels that aren't open after a minute.
  await page.addInitScript(() => {
    // Moves the page's clock ahead by 60 seconds, so that it takes itself for a minute old. The
    // script also runs on later navigations. The original function is bound first, or the new one
    // would call itself.
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  });
  await page.reload();
  const missing = async () => {
    const ids = new Set((await storedEvents(page)).map(({ id }) => id));
    return before.filter(({ id }) => !ids.has(id));
  };
  await seesChat(page);
  await expect.poll(missing).toEqual([]);
  await page.getByRole('link', { name: /^Direct messages/ }).click();
  await page.getByRole('link', { name: /^Bob.*Found it/ }).click();
  await conversation(page).getByText('Is the ladder yours?').waitFor();

  // The first visit had to fetch everything again, the second should continue where that ended. If
  // the first received 300 events, the second must stay below 100.
  const firstCount = receivedCount;
  receivedCount = 0;
  await page.goto(mainChat());
  await seesChat(page);
  // Waiting for a new message ensures that the second visit has connected and received something
  // before its events are counted.
  network.relays[0].add(...(await bobSays('Anyone on the roof?')));
  await conversation(page).getByText('Anyone on the roof?').waitFor();
  expect(receivedCount).toBeLessThan(firstCount / 3);
});

test('a notice says that changes may be missing while the only relay that shows them is down', async () => {
  const page = await arrive('greta');
  const notice = page.getByText('Recent changes to this community may be missing.');
  const [open] = network.relays;
  open.script({ down: true });
  await page.reload();
  await seesChat(page);
  await notice.waitFor();
  // The relay comes back without a reload, so the open page has to notice by itself and remove the
  // notice.
  open.script();
  await notice.waitFor({ state: 'detached' });
});

test('a new device shows the chat after two rounds of relay answers, the first with the community list', async () => {
  const page = await (await openDevice()).newPage();
  const { received } = network.relays[0];
  // The relay's record also contains earlier traffic. Only what follows this position counts as
  // asked by the new device.
  const earlier = received.length;
  // A request has the form type, subscription id, filters, so the second item is skipped. A filter
  // with `since` asks only for recent events and doesn't count, because a new device needs the
  // whole history.
  const isAsked = (kind: number, author: string) =>
    received.slice(earlier).some(([type, , ...filters]) => {
      const isMeant = ({ authors, kinds, since }: NostrFilter) =>
        kinds?.includes(kind) && authors?.includes(author) && since === undefined;
      return type === 'REQ' && (filters as NostrFilter[]).some(isMeant);
    });
  let answer = () => {};
  // Each call makes a new promise and points `answer` to its resolver. The earlier resolver must
  // be copied before the next call, or the requests that wait for it could never be answered.
  const holdFurtherRequests = () => {
    const held = new Promise<void>((resolve) => (answer = resolve));
    scriptRelays({ holdRequests: () => held });
  };

  holdFurtherRequests();
  await openLogin(page);
  const { nsec, pubkey } = member('alice');
  await enterKey(page, nsec);
  await expect.poll(() => isAsked(COMMUNITY_LIST_FRAGMENT_KIND, pubkey)).toBe(true);
  const answerList = answer;
  // The next hold is in place before the first answers go out, so requests that these trigger are
  // caught and belong to the second round.
  holdFurtherRequests();
  answerList();
  // Both the control stream and the channel must be asked for before anything of the second round
  // is answered, which shows that neither request depends on the other's result.
  for (const { pk } of [controlStream(), channelStream('chat')]) {
    await expect.poll(() => isAsked(STREAM_WRAP_KIND, pk)).toBe(true);
  }
  const answerRest = answer;
  // A third round would be held for good, so the chat can appear only if two were enough.
  holdFurtherRequests();
  answerRest();
  await seesChat(page);
});

/**
 * Broken in four ways: invalid JSON, JSON that is no array, an event with hardly any fields, and
 * an end marker without a subscription.
 */
const NONSENSE = ['{', 'null', '["EVENT","$ID",{"id":7}]', '["EOSE"]'];

test.each<[string, RelayScript, RelayScript]>([
  ['one relay does not answer', { silent: true }, {}],
  ['one relay closes every request', {}, { closeRequests: 'error: busy' }],
  ['one relay sends invalid messages', { junk: NONSENSE }, {}],
  ['both relays close each socket after 50 events', { cutAfter: 50 }, { cutAfter: 50 }],
])('500 missed messages arrive exactly once although %s', async (_, ...scripts) => {
  const device = await openDevice();
  const lastVisit = await device.newPage();
  // Makes the first visit take place nine minutes ago. `now` is taken out before it is replaced,
  // as the new function still calls it.
  await lastVisit.addInitScript((agoMs) => {
    const { now } = Date;
    Date.now = () => now() - agoMs;
  }, LAST_VISIT_MS);
  // The page would otherwise correct its clock from the server's.
  await lastVisit.route('**/?clock=*', (route) => route.abort());
  await signIn(lastVisit, member('alice').nsec);
  await seesChat(lastVisit);
  await lastVisit.close();

  // The messages are written now, because on a slow machine the earlier visit could otherwise end in the middle of
  // them.
  const endMs = Date.now();
  const news = await writeMessages(
    'chat',
    NEWS.map((text, at) => ({ text, ms: endMs - (NEWS.length - at) * 500 })),
  );
  // `altered` has the content of the first message under an id that belongs to no message: the
  // second one's with its first digit changed, so 3a… becomes fa… and fa… becomes 0a…. Its id
  // doesn't match its content, so it must be dropped.
  const [first, second] = news as [NostrEvent, NostrEvent];
  const altered = { ...first, id: second.id.replace(/^./, (digit) => (digit === 'f' ? '0' : 'f')) };
  // Signed with the channel's real key, so the signature is no reason to refuse it; its content is
  // a million characters that aren't a message. It bears the time of the second message and thus
  // sits among the news.
  const huge = { kind: STREAM_WRAP_KIND, content: 'x'.repeat(1_000_000), tags: [], created_at: second.created_at };
  const bad = [altered, finalizeEvent(huge, channelStream('chat').sk)];
  // Both relays get the same events, so a message can arrive twice. The scripts of a row go by
  // position: the first to the first relay.
  for (const [at, relay] of network.relays.entries()) {
    relay.add(...news, ...bad);
    relay.script(scripts[at]);
  }
  const page = await device.newPage();
  await page.goto(mainChat());
  expect(await countOf(page, NEWS.at(-1)!)).toBe(1);
  // Where sockets are cut, each connection delivers only a few messages, and the next one has to wait.
  await expect.poll(() => storedNews(page), { timeout: 240_000 }).toEqual(NEWS);
});

/** The news messages in the device database, sorted. */
const storedNews = async (page: Page): Promise<string[]> =>
  (await storedEvents(page))
    .map(({ content }) => content)
    .filter((text) => text.startsWith('News '))
    .toSorted();

test('a list that no relay accepts is kept after a reload, and sent only once by two tabs', async () => {
  const device = await openDevice();
  const [tab, otherTab] = [await device.newPage(), await device.newPage()];
  const key = nsecEncode(generateSecretKey());
  // Joining adds the community to the user's list, and no relay takes it, so after the reload only
  // the device can know it.
  scriptRelays({ refuseEvents: 'error: out of space' });
  await tab.goto(network.inviteUrl);
  await tab.getByRole('button', { name: 'Sign in to accept' }).click();
  await enterKey(tab, key);
  await seesChat(tab);
  await tab.reload();
  await otherTab.goto(mainChat());
  await Promise.all([tab, otherTab].map(seesChat));

  // Marks the end of the refused attempts for each relay; `sentTo` counts only events that arrive
  // later.
  const startsAt = network.relays.map(({ received }) => received.length);
  const sentTo = (relay: TestRelay, at: number) =>
    relay.received.slice(startsAt[at]).flatMap(([type, event]) => (type === 'EVENT' ? [event as NostrEvent] : []));
  const listsSent = () =>
    network.relays.map(
      (relay, at) => sentTo(relay, at).filter(({ kind }) => kind === COMMUNITY_LIST_FRAGMENT_KIND).length,
    );
  // Simulates the user's return in both tabs at the same time, which gives each of them a reason
  // to send the list.
  const comeBack = () =>
    Promise.all([tab, otherTab].map((page) => page.evaluate(() => window.dispatchEvent(new Event('focus')))));
  scriptRelays();
  // `comeBack` resolves to an array, which is truthy, so the counts are always read. A relay that
  // received the list twice would stay above 1, and the poll would fail.
  await expect.poll(async () => (await comeBack()) && listsSent()).toEqual([1, 1]);

  // Knows nothing but the key, so it can show the chat only if the list has reached the relays.
  const otherDevice = await (await openDevice()).newPage();
  await signIn(otherDevice, key);
  await seesChat(otherDevice);
  // Gives the tabs another chance to send something again. After that, no event of any kind may
  // have reached the same relay twice.
  await comeBack();
  for (const [at, relay] of network.relays.entries()) {
    const ids = sentTo(relay, at).map(({ id }) => id);
    expect(ids).toEqual([...new Set(ids)]);
  }
});

test('members can chat although the relays require a login for everything', async () => {
  scriptRelays({ login: 'everyone' });
  const alice = await arrive('alice');
  await alice.getByRole('textbox', { name: 'Message #Chat' }).fill('Who has the key?');
  await alice.keyboard.press('Enter');
  expect(await countOf(await arrive('bob'), 'Who has the key?')).toBe(1);
});

test('a relay that is down is paused, and followed again once the device is back online', async () => {
  const page = await arrive('alice');
  const [relay] = network.relays;
  // A missing entry becomes an empty text, so the last expectation means that the pause has been
  // removed.
  const paused = () => page.evaluate((key) => localStorage.getItem(key) ?? '', RELAY_COOLDOWNS_KEY);
  relay.script({ down: true });
  await expect.poll(paused).toContain(relay.url);
  relay.script();
  // Only the paused relay gets this message, so it can't arrive by way of the other one.
  relay.add(...(await bobSays('Back on air.')));
  await page.evaluate(() => window.dispatchEvent(new Event('online')));
  expect(await countOf(page, 'Back on air.')).toBe(1);
  await expect.poll(paused).toBe('');
});

test.each([
  ['the page becomes visible again', () => document.dispatchEvent(new Event('visibilitychange'))],
  ['the device is back online', () => window.dispatchEvent(new Event('online'))],
])('dead connections are replaced when %s', async (_, comeBack) => {
  const device = await openDevice();
  // Each connection remembers the signal that was current when it opened. Aborting therefore
  // silences the existing connections only, and those opened later work with the new controller.
  let death = new AbortController();
  await device.routeWebSocket(/^ws:/, (socket) => {
    const relay = socket.connectToServer();
    const { signal } = death;
    // Drops the text without closing the socket, so the page gets no sign that the connection is
    // dead.
    socket.onMessage((text) => signal.aborted || relay.send(text));
    relay.onMessage((text) => signal.aborted || socket.send(text));
  });
  const page = await device.newPage();
  await signIn(page, member('alice').nsec);
  await seesChat(page);
  // A socket only counts as dead after it has been open for a while.
  await page.waitForTimeout(7_000);
  death.abort();
  // Follows the abort without a pause in between, so no new connection can pick up the aborted
  // signal.
  death = new AbortController();
  network.relays[0].add(...(await bobSays('Are you there?')));
  await page.evaluate(comeBack);
  // Without this event, it takes half a minute or more.
  await conversation(page).getByText('Are you there?').waitFor({ timeout: 20_000 });
});

test('after a logout, no connection to the relays stays open', async () => {
  const page = await arrive('alice');
  await chooseFromAccountMenu(page, 'Alice', 'Log out');
  // Counts on the relays' side, for both of them, since the page itself could forget a socket
  // without closing it.
  await expect.poll(() => network.relays.map(({ socketCount }) => socketCount)).toEqual([0, 0]);
  // Closing a device while its page reloads can hang.
  await page.getByRole('button', { name: 'Enter OSTREL' }).waitFor();
});
