// Messages between users and devices, with relays that misbehave.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { BrowserContext, Page } from 'playwright-core';
import { afterEach, beforeEach, expect, inject, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { deliveryLock } from '#src/core/names/locks.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { buildTimeoutRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { deriveChannelStreamKey, deriveGuestbookStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { ENCRYPTED_SEAL_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelSendInput } from '#src/community/protocol/types.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { buildChannelRumor } from '#src/community/sync/send/build-channel-rumor.ts';
import type { ClientFrame } from '../../network/relay-frames.ts';
import type { RelayScript } from '../../network/relay.ts';
import { startRemoteSigner } from '../../network/remote-signer.ts';
import { LAST_WORDS } from '../../network/seed-conversation.ts';
import { fixedBytes, memberNamed } from '../../network/seed-members.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { member, signIn } from '../support/steps.ts';

const DAY_MS = 86_400_000;

const { browser, network } = await openOwnRelays();
let devices: BrowserContext[];

// `arrive` adds each context that it opens to this list, so `afterEach` can close them even if a
// test stops halfway.
beforeEach(() => {
  devices = [];
});
afterEach(async () => {
  await Promise.all(devices.map((device) => device.close()));
  network.reset();
});

/** Signs in on a new device. `key` may also be the link of a remote signer. */
async function arrive(name: string, key = member(name).nsec): Promise<Page> {
  const device = await network.openDevice(browser);
  devices.push(device);
  const page = await device.newPage();
  await signIn(page, key);
  // Waits for the end of the seeded conversation, so that a test starts with a loaded chat and not
  // with an empty one.
  await message(page, LAST_WORDS).waitFor();
  return page;
}

const conversation = (page: Page) => page.getByRole('region', { name: 'Messages' });
/**
 * `first()` keeps this usable when a text occurs twice, for example when a reply quotes it. It
 * also hides duplicates, which is why `arrivalsOf` counts in its own way.
 */
const message = (page: Page, text: string) => conversation(page).getByRole('article').filter({ hasText: text }).first();
const composer = (page: Page, channel = 'Chat') => page.getByRole('textbox', { name: `Message #${channel}` });
/**
 * Gives all relays the same behaviour. The tests call it without an argument to let the relays
 * work normally again.
 */
const scriptRelays = (change?: RelayScript) => {
  for (const relay of network.relays) relay.script(change);
};

/**
 * Returns as soon as the key is pressed. Whether the message is shown, sent or refused is for the
 * caller to wait for.
 */
async function write(page: Page, text: string, channel?: string): Promise<void> {
  await composer(page, channel).fill(text);
  await composer(page, channel).press('Enter');
}

async function openChannel(page: Page, name: string): Promise<void> {
  // Anchored only at the start, because the name of a link can go on, as in `antennas You were
  // mentioned`.
  await page.getByRole('link', { name: new RegExp(`^${name}`) }).click();
  await page.getByRole('heading', { name }).waitFor();
}

test('a new device shows all of the member’s channels, also private ones', async () => {
  const [alice, lin] = await Promise.all([arrive('alice'), arrive('lin')]);
  await openChannel(alice, 'key-holders');
  await message(alice, 'The new roof key is with Alice.').waitFor();
  // `count()` doesn't wait. It is read only after Lin's chat has loaded and Alice's page has shown
  // the channel, so zero doesn't just mean that it is too early.
  expect(await lin.getByRole('link', { name: /^key-holders/ }).count()).toBe(0);
});

test('replies, reactions, edits and deletions reach all members, also on devices that sign in later', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  await write(alice, 'Who has the spare clamp?');
  // A locator searches again at each use, so this one still finds the message after the edit,
  // which keeps the words `spare clamp`.
  const question = message(bob, 'spare clamp');
  await question.hover();
  await question.getByRole('button', { name: 'React with 👍' }).click();
  await question.getByRole('button', { name: 'Reply', exact: true }).click();
  await write(bob, 'Me, since Tuesday.');
  await message(alice, 'spare clamp').click({ button: 'right' });
  await alice.getByRole('menuitem', { name: 'Edit message' }).click();
  // Moves the cursor behind the existing text, so that the typed words are added at the end.
  await alice.getByRole('textbox', { name: 'Edit message' }).press('End');
  await alice.keyboard.type(' The steel one.');
  await alice.keyboard.press('Enter');
  await question.hover();
  await question.getByRole('button', { name: 'Thread' }).click();
  await bob.getByRole('textbox', { name: 'Reply in thread…' }).fill('It is on the hook.');
  await bob.keyboard.press('Enter');
  await write(bob, 'Wrong window, sorry');
  await message(bob, 'Wrong window').click({ button: 'right' });
  await bob.getByRole('menuitem', { name: 'Delete message' }).click();
  await bob.getByRole('button', { name: 'Delete', exact: true }).click();

  // Signs in after all changes are made, so this page has to build the same result from what the
  // relays have stored, while the other two received the changes as they happened.
  const later = await arrive('lin');
  for (const page of [alice, bob, later]) {
    const edited = message(page, 'Who has the spare clamp? The steel one.');
    await edited.getByText('(edited)').waitFor();
    await edited.getByRole('button', { name: '👍, 1 reaction' }).waitFor();
    await edited.getByRole('button', { name: /^1 reply/ }).waitFor();
    // The pattern stops before the question mark, so it fits the quote with the edited text as
    // well as with the earlier one.
    await message(page, 'Me, since Tuesday.')
      .getByRole('button', { name: /^Alice Who has the spare clamp/ })
      .waitFor();
    // Also fulfilled if the message was never shown, as can be the case on the later device.
    await message(page, 'Wrong window').waitFor({ state: 'detached' });
  }
  // Nobody can change other users' messages.
  await message(later, 'since Tuesday').click({ button: 'right' });
  // Shows that the menu is open. With a closed menu, the count of zero below would prove nothing.
  await later.getByRole('menuitem', { name: 'Reply', exact: true }).waitFor();
  expect(await later.getByRole('menuitem', { name: /^(Edit|Delete) message$/ }).count()).toBe(0);
});

/** Waits for the message, and returns how often it is shown. */
async function arrivalsOf(text: string, page: Page): Promise<number> {
  // Has to come first, because `count()` returns at once, with 0 if the message isn't there yet.
  await message(page, text).waitFor();
  return conversation(page).getByText(text).count();
}

/**
 * Holds the lock of a message that is being sent, as another tab would. The page then doesn't send it until the user
 * retries.
 */
async function holdDelivery(page: Page, text: string): Promise<void> {
  const id = await message(page, text).getAttribute('data-event-id');
  // The function runs in the page and can't see the imports of this module, so the name of the
  // lock is passed to it as an argument.
  await page.evaluate(
    (lock) =>
      new Promise<void>((resolve) => {
        // The outer promise resolves once the lock is granted, so the caller goes on only when it
        // is held. The inner one never settles, which keeps the lock until the page is closed or
        // reloaded.
        void navigator.locks.request(lock, () => {
          resolve();
          return new Promise(() => {});
        });
      }),
    deliveryLock(id!),
  );
}

// Each row has a label, the behaviour of the relays, and the step that should send the message.
// The label is also part of the message, as in `To be read on request`, so the rows don't confuse
// their texts.
test.each<[string, RelayScript, (page: Page) => Promise<unknown>]>([
  ['at the next visit', { down: true }, (page) => page.reload()],
  [
    'when the device is back online',
    { down: true },
    (page) => page.evaluate(() => window.dispatchEvent(new Event('online'))),
  ],
  [
    'on request',
    { refuseEvents: 'error: out of space' },
    (page) => page.getByRole('button', { name: 'Retry' }).click(),
  ],
])('a message that no relay accepts is kept, marked as failed, and sent %s', async (when, script, returnTo) => {
  const tomas = await arrive('tomas');
  const text = `To be read ${when}`;
  scriptRelays(script);
  await write(tomas, text);
  const failure = message(tomas, text).getByText('Failed to send.');
  await failure.waitFor();
  // The relays still don't accept anything at this point. If the failed message is there after the
  // reload, it was stored on the device and not only held in memory.
  await tomas.reload();
  await failure.waitFor();
  // Needed only for the row that clicks `Retry`. The relays are about to accept messages again,
  // and if the page sent this one by itself, the button could vanish before the click.
  if (when === 'on request') await holdDelivery(tomas, text);
  scriptRelays();
  await returnTo(tomas);
  // Lin signs in on a new device, so the message can only come from the relays. Exactly 1 rules
  // out that the retry has created a second copy.
  expect(await arrivalsOf(text, await arrive('lin'))).toBe(1);
  await failure.waitFor({ state: 'detached' });
});

/**
 * Goes by the kind alone and doesn't look at the text. That is why the test below compares the
 * count with one taken before it writes.
 */
const isMessage = ([type, event]: ClientFrame): boolean =>
  type === 'EVENT' && (event as NostrEvent).kind === STREAM_WRAP_KIND;

test.each<[string, RelayScript]>([
  ['are slow', { delayMs: 2_000 }],
  ['take it and forget it', { forget: true }],
])('a message arrives exactly once although its relays %s and its page reloads', async (text, script) => {
  const [tomas, lin] = await Promise.all([arrive('tomas'), arrive('lin')]);
  scriptRelays(script);
  const countSent = () => network.relays[0].received.filter(isMessage).length;
  const before = countSent();
  await write(tomas, `They ${text}`);
  // The reload has to hit a message that is already on its way, so the test first waits until a
  // relay has received it.
  await expect.poll(countSent).toBeGreaterThan(before);
  await tomas.reload();
  await message(tomas, `They ${text}`).waitFor();
  scriptRelays();
  expect(await arrivalsOf(`They ${text}`, lin)).toBe(1);
});

test('a message that still needs its signature can be signed after a reload', async () => {
  const urls = network.relays.map(({ url }) => url);
  const signer = startRemoteSigner(urls, memberNamed('ines').secretKey);
  try {
    const [ines, lin] = await Promise.all([arrive('ines', signer.link), arrive('lin')]);
    // Signing in with the remote signer needs its answers, so it falls silent only afterwards. The
    // message is then written but can't get its signature.
    signer.script({ silent: true });
    await write(ines, 'Signed and sealed');
    await message(ines, 'Signed and sealed').waitFor();
    await ines.reload();
    await message(ines, 'Signed and sealed').getByText('Failed to send.').waitFor();
    signer.script();
    await message(ines, 'Signed and sealed').getByRole('button', { name: 'Retry' }).click();
    expect(await arrivalsOf('Signed and sealed', lin)).toBe(1);
  } finally {
    // `afterEach` closes the devices and resets the network, but doesn't know this signer. It has
    // to be closed here, even after a failure.
    await signer.close();
  }
});

test('a member who writes too fast is told to wait, and the text stays in the text box', async () => {
  const sven = await arrive('sven');
  // Accepts only waiting times from 10 to 19 seconds.
  const notice = sven.getByText(/^You're sending messages too quickly\. Try again in 1\d seconds\.$/);
  // The time makes the text unique, so a repeated run doesn't count the messages of an earlier
  // one.
  const ladder = `Ladder ${Date.now()}`;
  const sent: string[] = [];
  // Keeps giving the same text until `sent` grows. `goesOut` thus writes and checks one text, the
  // loop then records it, and after a refusal this is still the text that must be left in the text
  // box.
  const next = () => `${ladder}: ${sent.length + 1}`;
  const goesOut = async () => {
    await write(sven, next());
    // Waits for either outcome, the notice or the message. Only then does the count tell whether
    // the message went out.
    await notice.or(message(sven, next())).first().waitFor();
    return (await message(sven, next()).count()) > 0;
  };
  // On a slow machine, the limit may allow more than five.
  while (await goesOut()) sent.push(next());
  expect(await composer(sven).inputValue()).toBe(next());
  expect(sent.length).toBeGreaterThanOrEqual(5);
  // Compares texts and order, so a refused message that is shown anyway, or one that is shown
  // twice, fails the test.
  expect(await conversation(sven).getByText(ladder).allTextContents()).toEqual(sent);
});

test('a member who is timed out sees until when, and the text in the text box is restored afterwards', async () => {
  const lin = await arrive('lin');
  await composer(lin).fill('One more thing');
  const owner = memberNamed('owner');
  const guestbook = deriveGuestbookStreamKey(fixedBytes('root'), hexToBytes(inject('network').communityId), 0n);
  // Writes a time-out in the owner's name directly to all relays, without a page for the owner.
  // `until` is in seconds, while the last argument of the rumor is in milliseconds.
  const timeOut = async (seconds: number) => {
    const until = Math.floor(Date.now() / 1000) + seconds;
    const rumor = buildTimeoutRumor(owner.pubkey, memberNamed('lin').pubkey, until, Date.now());
    const wrap = await wrapGuestbookRumor(rumor, guestbook, new SecretKeySigner(owner.secretKey));
    for (const relay of network.relays) relay.add(wrap);
  };
  // A short time-out could be over before a busy page has shown it.
  await timeOut(3_600);
  await lin.getByText("You're timed out until").waitFor();
  // The newer time-out takes the place of the first, so the wait ends after three seconds and not
  // after an hour.
  await timeOut(3);
  await composer(lin).waitFor();
  await expect.poll(() => composer(lin).inputValue()).toBe('One more thing');
});

test('unread marks and mentions survive a reload, and disappear in all tabs once they are read', async () => {
  const [jules, greta] = await Promise.all([arrive('jules'), arrive('greta')]);
  await openChannel(greta, 'antennas');
  // Typed key by key, since the suggestions follow the typing. The first `Enter` picks Jules and
  // the second one sends, so the suggestion has to be visible before the first.
  await composer(greta, 'antennas').pressSequentially('For @jul');
  await greta.getByRole('option', { name: /Jules/ }).waitFor();
  await greta.keyboard.press('Enter');
  await greta.keyboard.type(' from the attic');
  await greta.keyboard.press('Enter');
  const mentioned = (page: Page) => page.getByRole('link', { name: 'antennas You were mentioned' });
  await mentioned(jules).waitFor();
  await jules.reload();
  await mentioned(jules).waitFor();
  // A page in the same context shares its storage with the first one, like a second tab in the
  // same browser.
  const tab = await jules.context().newPage();
  await tab.goto(jules.url());
  await mentioned(tab).click();
  await message(tab, 'from the attic').waitFor();
  // Only `tab` has opened the channel. If the mark disappears in `jules` as well, the tabs have
  // shared what was read.
  for (const page of [tab, jules]) await mentioned(page).waitFor({ state: 'detached' });
  await jules.reload();
  // Opening another channel makes sure that the reloaded page works before the marks are counted,
  // without reading `antennas` here.
  await openChannel(jules, 'noticeboard');
  expect(await mentioned(jules).count()).toBe(0);
});

const HISTORY = 300;

/**
 * Several weeks of a channel: a hundred messages within one second, then replies in a thread, then some messages from
 * the future.
 */
async function writeHistory(channelName: string): Promise<NostrEvent[]> {
  const bob = memberNamed('bob');
  const id = fixedBytes(`channel ${channelName}`);
  const stream = deriveChannelStreamKey(fixedBytes('root'), id, 0n);
  const channel = { idHex: bytesToHex(id) as ChannelId, current: { epoch: 0n } };
  const signer = new SecretKeySigner(bob.secretKey);
  const nowMs = Date.now();
  const wraps: NostrEvent[] = [];
  // Calls must be awaited one after the other. They share the clock offset, so two at once would
  // change each other's dates.
  const write = async (input: ChannelSendInput, ms: number) => {
    const rumor = buildChannelRumor(input, { channel, sender: bob.pubkey, ms });
    // Moves the clock to the time of the message, so that `nowSeconds()` dates the wrap to match.
    // `Math.min` stops at the present: a message dated tomorrow is wrapped with today's time.
    setClockOffset(Math.min(ms, nowMs) - Date.now());
    wraps.push(
      await wrapStreamSeal(await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, signer), stream, nowSeconds()),
    );
    return rumor;
  };
  const root = await write({ content: 'old 0' }, nowMs - 20 * DAY_MS);
  for (let number = 1; number < HISTORY; number++) {
    // Messages 100 to 199 lie ten days back, one millisecond apart. Relays filter by whole
    // seconds, so a time limit can't split them finely. The others are 72 minutes apart: number 20
    // is 19 days old, and number 299 about five.
    const ms = number >= 100 && number < 200 ? 10 * DAY_MS - number : (20 - number / 20) * DAY_MS;
    await write({ content: `old ${number}` }, nowMs - ms);
  }
  // These 220 events have the newest wraps in the channel, so a reader has to get past them to
  // reach the `old` messages.
  for (let number = 0; number < 110; number++) {
    await write({ content: `answer ${number}`, replyTo: root }, nowMs - 60_000 + number);
    await write({ content: `ahead ${number}` }, nowMs + DAY_MS + number);
  }
  // The offset applies to the whole module and would otherwise shift the dates of everything that
  // follows.
  resetClockOffset();
  return wraps;
}

/**
 * Keeps the promise instead of its result, so a second caller waits for the same work even if it
 * isn't finished.
 */
let history: Promise<NostrEvent[]> | undefined;
/** Written only once for all tests and their retries. */
async function bringHistory(): Promise<void> {
  const wraps = await (history ??= writeHistory('spare-parts'));
  for (const relay of network.relays) relay.add(...wraps);
}

test('scrolling up loads all messages of a channel, even if one relay is down', async () => {
  await bringHistory();
  const yuki = await arrive('yuki');
  // Set after signing in, so the faults affect only the loading of the channel. The limit of 120
  // is below the 300 `old` messages, so one answer of that relay can't contain them all.
  network.relays[0].script({ down: true });
  network.relays[1].script({ maxEvents: 120 });
  await openChannel(yuki, 'spare-parts');
  await message(yuki, `old ${HISTORY - 1}`).waitFor();
  // The wheel scrolls whatever is under the mouse, so the pointer has to be over the list first.
  await conversation(yuki).hover();
  const seen = new Set<string>();
  // Notes the texts on the page before it scrolls further up. The set keeps them, so it doesn't
  // matter if messages leave the page later.
  const scrollUp = async () => {
    const shown = conversation(yuki).getByText(/^old \d+$/);
    for (const text of await shown.allTextContents()) seen.add(text);
    await yuki.mouse.wheel(0, -400);
    return seen.has('old 0');
  };
  await expect.poll(scrollUp, { interval: 50, timeout: 40_000 }).toBe(true);
  // Compares the missing texts with an empty list, so a failure names the messages that were lost.
  expect(Array.from({ length: HISTORY }, (_, number) => `old ${number}`).filter((text) => !seen.has(text))).toEqual([]);
  // After sending from further up, the user sees the new message.
  await write(yuki, 'I have read all of it', 'spare-parts');
  await message(yuki, 'I have read all of it').waitFor();
});

test('a link to an older message opens it in the middle of the view', async () => {
  await bringHistory();
  const yuki = await arrive('yuki');
  await openChannel(yuki, 'spare-parts');
  await message(yuki, `old ${HISTORY - 1}`).waitFor();
  await conversation(yuki).hover();
  const target = conversation(yuki)
    .locator('article')
    .filter({ hasText: /old 40$/ });
  // Each poll scrolls one step and then returns the count, so the scrolling ends as soon as the
  // message is on the page.
  await expect
    .poll(async () => (await yuki.mouse.wheel(0, -400), target.count()), { interval: 50, timeout: 60_000 })
    .toBe(1);
  const id = await target.getAttribute('data-event-id');
  const address = yuki.url();
  // The distance in pixels between the middle of the message and that of the view. A row at 400
  // with height 60 and a view at 100 with height 700 have their middles at 430 and 450, which
  // gives 20. `Infinity` keeps the polling going while the message isn't laid out.
  const offCentre = async () => {
    if ((await target.count()) === 0) return Infinity;
    const [row, view] = await Promise.all([target.boundingBox(), conversation(yuki).boundingBox()]);
    return row && view ? Math.abs(row.y + row.height / 2 - view.y - view.height / 2) : Infinity;
  };
  // The order matters: the reload uses the address that `goto` has opened, so it checks the same
  // link on a page that starts afresh.
  for (const open of [() => yuki.goto(`${address}/m/${id}`), () => yuki.reload()]) {
    await open();
    await expect.poll(offCentre).toBeLessThan(60);
  }
});
