import 'fake-indexeddb/auto';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { nowSeconds, resetClockOffset } from '#src/core/clock.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { CHANNEL_OUTBOX_PREFIX, owedEventsPrefix } from '#src/core/names/kv-prefixes.ts';
import { registerDeletionCheck } from '#src/core/publish/deletion-checks.ts';
import { startOutboxRetry } from '#src/core/publish/outbox-retry.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { setClockRelays, watchRelayClock } from '#src/core/relay/relay-clock.ts';
import { CALENDAR_RSVP_KIND, POLL_RESPONSE_KIND, REACTION_KIND, ZAP_RECEIPT_KIND } from '#src/core/nostr/kinds.ts';
import { dedupeCalendarEvents } from '#src/chat/timeline/fold/events/calendar-events.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { SignerSilentError } from '#src/accounts/signers/signer-silence.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { buildTimeoutRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ChannelSendInput, ControlState } from '#src/community/protocol/types.ts';
import { startTestRelay, type RelayScript, type TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { writeDissolvedAt } from '../control/dissolution.ts';
import {
  getOutboxEntry,
  putOutboxEntry,
  removeOutboxEntry,
  unsentOutboxRows,
  unsignedEditOf,
} from '../outbox/channel-outbox.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { DisplayEvents } from '#src/community/view/transport/display-events.ts';
import { wrapGuestbookRumor } from '../control/wrap-guestbook-rumor.ts';
import { assembleChatRows } from '../rows/assemble-chat-rows.ts';
import { buildChannelRumor } from './build-channel-rumor.ts';
import { calendarEventOf, editOf } from './channel-writes.ts';
import type { ChannelSender } from './channel-sender.ts';
import { SenderFixture } from './channel-sender.fixture.ts';
import { wasMessageDeleted } from './owed-channel-messages.ts';
import { retryChannelMessage } from './retry-channel-message.ts';
import { sendChannelMessage, unsignedEntryOf } from './send-channel-message.ts';

let relays: [TestRelay, TestRelay];
let fixture: SenderFixture;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true });
  relays = [await startTestRelay(), await startTestRelay()];
  fixture = new SenderFixture(relays.map(({ url }) => url));
  await fixture.open();
  setActivePubkey(fixture.member.pubkey);
});
afterEach(async () => {
  await fixture.reload();
  await fixture.pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
  vi.useRealTimers();
});

/** With larger steps, timeouts would expire before a socket has opened. */
const STEP_MS = 1_000;

const say = (content: string) => sendChannelMessage(fixture.sender(), { content });
const scriptAll = (script?: RelayScript) => relays.forEach((relay) => relay.script(script));
const owedCount = async () => (await getLocalDb().kv.list({ prefix: owedEventsPrefix(fixture.member.pubkey) })).length;
const ONLY_TEXTS = PERMISSIONS.VIEW_CHANNEL | PERMISSIONS.SEND_MESSAGES;
const rankedWith = (everyone: bigint): ControlState => ({
  ...fixture.state,
  roster: { roles: [], grants: [], everyone },
});
/** The messages that another member reads on this relay. */
const readOn = async ({ events }: TestRelay) =>
  (await openChatBatch(events, fixture.channel, { remember: false })).map(({ content }) => content);

test('a message is shown before it is signed, and sent to the relays afterwards', async () => {
  let sign = () => {};
  fixture.beforeSigning = () => new Promise<void>((resolve) => (sign = resolve));
  const sending = say('hello');
  await expect.poll(() => fixture.rows()).toMatchObject([{ content: 'hello', wrapId: '' }]);
  expect(relays[0].events).toEqual([]);
  sign();
  const { rumorId, wrap } = await sending;
  expect(fixture.rows()).toMatchObject([{ rumorId, wrapId: wrap?.id, author: fixture.member.pubkey }]);
  await expect.poll(() => Promise.all(relays.map(readOn))).toEqual([['hello'], ['hello']]);
  // Ten seconds later the relay is found to have stored it, and nothing is left to do.
  await expect.poll(() => getOutboxEntry(rumorId)).toMatchObject({ state: 'verifying' });
  await vi.advanceTimersByTimeAsync(10_000);
  await expect.poll(() => getOutboxEntry(rumorId)).toBeUndefined();
});

test('a message signed with a local key is sent before the page renders it', async () => {
  const shownWhenLeaving: number[] = [];
  const event = async () => void shownWhenLeaving.push(fixture.rows().length);
  const delivery = { ...fixture.sender().delivery, pool: { relay: () => ({ event }) } as unknown as RelayPool };
  await sendChannelMessage(fixture.sender({ delivery }), { content: 'hello' });
  expect(shownWhenLeaving).toEqual([0, 0]);
  expect(fixture.rows()).toMatchObject([{ content: 'hello' }]);
});

test('messages sent in quick succession keep their order for all members', async () => {
  const texts = Array.from({ length: 8 }, (_, index) => `message ${index}`);
  const sending = texts.map((content) => sendChannelMessage(fixture.sender(), { content, bypassRateLimit: true }));
  await Promise.all(sending);
  await expect.poll(() => relays[0].events).toHaveLength(texts.length);
  const rows = await openChatBatch(relays[0].events, fixture.channel, { remember: false });
  expect(rows.toSorted((a, b) => a.ms - b.ms).map(({ content }) => content)).toEqual(texts);
  expect(new Set(rows.map(({ ms }) => ms)).size).toBe(texts.length);
});

describe('the last edit applies', () => {
  const shown = () => {
    const { calendarEvents, messages } = assembleChatRows(fixture.rows(), nowSeconds());
    return new DisplayEvents().of([...messages, ...calendarEvents]);
  };
  const send = (input: ChannelSendInput | undefined) => sendChannelMessage(fixture.sender(), input!);

  test('to a message, even after an edit with a future date', async () => {
    await say('first');
    await send({ ...editOf(shown()[0]!, 'better')!, ms: Date.now() + 600_000 });
    await send(editOf(shown()[0]!, 'best'));
    expect(shown()).toMatchObject([{ content: 'best' }]);
  });

  test('to a calendar event, even within one second', async () => {
    const party = { identifier: 'party', kind: 31_923, title: 'Party', start: '1700000000' } as const;
    const current = () => dedupeCalendarEvents(shown())[0];
    await send(calendarEventOf(party));
    await send(calendarEventOf({ ...party, title: 'Big party' }, current()));
    expect(current()?.title).toBe('Big party');
  });
});

test('a message that the signer refuses is kept as failed, and can be sent later', async () => {
  fixture.beforeSigning = () => Promise.reject(new Error('declined'));
  const { rumorId, wrap } = await say('hello');
  expect([wrap, fixture.shownState(rumorId)]).toEqual([undefined, 'failed']);
  await expect(sendChannelMessage(fixture.sender(), { content: '+', kind: 7, target: rumorId })).rejects.toThrow(
    'declined',
  );
  fixture.beforeSigning = async () => {};
  await retryChannelMessage(fixture.sender(), rumorId);
  await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
  expect(fixture.rows()).toMatchObject([{ rumorId, content: 'hello' }]);
});

test('an edit left unsigned by a reload or a silent signer is shown as failed, and can be sent later', async () => {
  const elsewhere = () => fixture.sender({ localSecret: undefined });
  const { rumorId } = await sendChannelMessage(elsewhere(), { content: 'at 5' });
  await expect.poll(() => readOn(relays[0])).toEqual(['at 5']);
  fixture.beforeSigning = () => Promise.reject(new Error('declined'));
  const edit = { content: 'at 6', kind: CHANNEL_EDIT_KIND, target: rumorId };
  await expect(sendChannelMessage(elsewhere(), edit)).rejects.toThrow('declined');
  expect(unsignedEditOf(rumorId)).toBeUndefined(); // Its editor opens again.

  fixture.beforeSigning = () => Promise.reject(new SignerSilentError('no answer'));
  await sendChannelMessage(elsewhere(), edit);
  expect(fixture.shownState(rumorId)).toBe('failed');
  removeOutboxEntry(unsignedEditOf(rumorId)!);

  fixture.beforeSigning = () => new Promise(() => {});
  void sendChannelMessage(elsewhere(), edit);
  await expect.poll(() => unsignedEditOf(rumorId)).toBeDefined();
  await fixture.reload();
  expect(fixture.shownState(rumorId)).toBe('failed');
  fixture.beforeSigning = async () => {};
  await retryChannelMessage(elsewhere(), unsignedEditOf(rumorId)!);
  await expect.poll(() => readOn(relays[0]).then((texts) => texts.toSorted())).toEqual(['at 5', 'at 6']);
  expect(fixture.shownState(rumorId)).toBeUndefined();
});

describe('failing relays', () => {
  test.each<[string, RelayScript, number]>([
    ['refuse', { refuseEvents: 'blocked: not you' }, 0],
    ['are down', { down: true }, 0],
    ['are silent', { silent: true }, 8],
    // The device checks after ten seconds, sends the message again, and checks once more.
    ['lose accepted events', { forget: true }, 21],
  ])('if all relays %s, the message fails and can be sent again', async (_, script, waitSecs) => {
    // Connects first, so that the message arrives before the clock is advanced.
    await Promise.all(relays.map(({ url }) => fixture.pool.relay(url).query([{ kinds: [0] }])));
    scriptAll(script);
    const { rumorId } = await say('hello');
    let secs = 0;
    // Events on their way arrive between the steps.
    await vi.waitFor(async () => {
      if (secs++ < waitSecs) await vi.advanceTimersByTimeAsync(STEP_MS);
      expect(fixture.shownState(rumorId)).toBe('failed');
    });
    scriptAll();
    await vi.advanceTimersByTimeAsync(3_600_000);
    await retryChannelMessage(fixture.sender(), rumorId);
    await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
    // Members who are online ask for current messages only.
    expect(relays[0].events[0]?.created_at).toBeGreaterThan(Date.now() / 1000 - 60);
    await expect.poll(() => fixture.shownState(rumorId)).toBeUndefined();
  });

  test.each<[string, RelayScript]>([
    ['was away', { down: true }],
    ['was busy', { refuseEvents: 'rate-limited: slow down' }],
  ])('one that keeps it is enough, and one that %s gets it later, even after a reload', async (_, script) => {
    relays[0].script(script);
    await say('hello');
    await expect.poll(() => readOn(relays[1])).toEqual(['hello']);
    await expect.poll(owedCount).toBe(1);
    await fixture.reload();
    relays[0].script();
    const stops = [registerDeletionCheck('channel', wasMessageDeleted), startOutboxRetry(fixture.pool, 8_000)];
    await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
    await expect.poll(owedCount).toBe(0);
    for (const stop of stops) stop();
  });

  test('a reaction is sent automatically once a relay is back', async () => {
    const { rumorId } = await say('hello');
    await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
    const stop = fixture.recover();
    scriptAll({ down: true });
    await sendChannelMessage(fixture.sender(), { content: '+', kind: REACTION_KIND, target: rumorId });
    await vi.advanceTimersByTimeAsync(60_000);
    scriptAll();
    await vi.waitFor(async () => {
      await vi.advanceTimersByTimeAsync(STEP_MS);
      expect((await readOn(relays[0])).toSorted()).toEqual(['+', 'hello']);
    });
    stop();
  });
});

test.each([
  ['and this device has no key for it', false],
  ['and its key has the same epoch as the root', true],
])('an unsent message is sent in a new wrap if its channel became private %s', async (_, hasKey) => {
  const { channel, community, state } = fixture;
  scriptAll({ down: true });
  const { rumorId } = await say('hello');
  await expect.poll(() => fixture.shownState(rumorId)).toBe('failed');
  scriptAll();
  await vi.advanceTimersByTimeAsync(3_600_000);
  const folded = { ...state.channels.get(channel.idHex)!, isPrivate: true };
  fixture.state = { ...state, channels: new Map([[channel.idHex, folded]]) };
  const key = { id: channel.id, key: randomKey32(), epoch: community.rootEpoch, name: '', priors: [] };
  fixture.community = { ...community, privateChannels: hasKey ? [key] : [] };
  await fixture.open();
  const stop = fixture.recover();
  await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
  expect(relays[0].events[0]?.created_at).toBeGreaterThan(nowSeconds() - 60);
  stop();
});

test('a message that all relays refused is sent automatically once they accept events', async () => {
  const stop = fixture.recover();
  scriptAll({ refuseEvents: 'error: busy' });
  const { rumorId } = await say('hello');
  await expect.poll(() => fixture.shownState(rumorId)).toBe('failed');
  scriptAll();
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(STEP_MS);
    expect(await Promise.all(relays.map(readOn))).toEqual([['hello'], ['hello']]);
  });
  stop();
});

describe('while the device’s clock is an hour off', () => {
  const HOUR_MS = 3_600_000;
  let aheadMs: number;
  let timeSent: Promise<void>;
  let sendTime: () => void;
  let stop: Release;

  /** Like a newly loaded page. */
  const startClock = () => {
    resetClockOffset();
    timeSent = new Promise((resolve) => (sendTime = resolve));
    stop = watchRelayClock();
  };
  beforeEach(() => {
    aheadMs = HOUR_MS;
    vi.setSystemTime(Date.now() + HOUR_MS);
    const httpDate = () => timeSent.then(() => ({ date: new Date(Date.now() - aheadMs).toUTCString() }));
    vi.stubGlobal('sarvikDesktop', { httpDate });
    setClockRelays(['wss://a.example', 'wss://b.example', 'wss://c.example']);
    startClock();
  });
  afterEach(() => {
    stop();
    resetClockOffset();
    vi.unstubAllGlobals();
  });
  const hoursAhead = ({ ms }: { readonly ms: number }) => Math.round((ms - Date.now()) / HOUR_MS) || 0;

  test('a message is shown immediately, and sent with the correct time', async () => {
    const sending = say('hello');
    await expect.poll(() => fixture.rows().map(({ content }) => content)).toEqual(['hello']);
    expect(relays[0].events).toEqual([]);
    sendTime();
    const { rumorId } = await sending;
    expect(fixture.rows().map((row) => [row.rumorId, hoursAhead(row)])).toEqual([[rumorId, -1]]);
    await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
  });

  /** Corrects the device's clock. The relays' clocks were right all along. */
  const setClockRight = (byMs: number) => {
    vi.setSystemTime(Date.now() + byMs);
    aheadMs = 0;
  };

  test.each([
    ['ahead', -HOUR_MS],
    ['behind', HOUR_MS],
  ])('a message gets a new date when the clock, which was %s, is corrected', async (_, byMs) => {
    const sending = say('hello');
    await expect.poll(() => fixture.rows()).toHaveLength(1);
    setClockRight(byMs);
    sendTime();
    await sending;
    expect(fixture.rows().map(hoursAhead)).toEqual([0]);
  });

  test('a message that has become forbidden once its date is known is shown as failed', async () => {
    const sending = say('hello');
    await expect.poll(() => fixture.rows()).toHaveLength(1);
    await writeDissolvedAt(fixture.community.idHex, 5);
    sendTime();
    const { rumorId } = await sending;
    expect([fixture.rows().length, fixture.shownState(rumorId), relays[0].events]).toEqual([1, 'failed', []]);
  });

  test('an edit that is sent again replaces the failed one', async () => {
    const message = {
      id: 'a'.repeat(64),
      pubkey: fixture.member.pubkey,
      kind: 9,
      content: 'x',
      created_at: 1,
      tags: [],
    };
    const edit = editOf(message, 'better')!;
    const sender = fixture.sender();
    const failed = buildChannelRumor(edit, { channel: fixture.channel, sender: fixture.member.pubkey, ms: 5 });
    putOutboxEntry({ ...unsignedEntryOf(sender, failed, 5), state: 'failed' });
    const sending = sendChannelMessage(sender, edit, failed.id);
    sendTime();
    await sending;
    expect(getOutboxEntry(failed.id)).toBeUndefined();
  });

  test('messages sent in quick succession keep their order', async () => {
    const texts = Array.from({ length: 4 }, (_, index) => `message ${index}`);
    const sending = texts.map(say);
    await expect.poll(() => fixture.rows()).toHaveLength(texts.length);
    sendTime();
    await Promise.all(sending);
    expect(fixture.rows().map(({ content }) => content)).toEqual(texts);
  });

  test('a second edit is not dated ahead if the clock turns out to be behind', async () => {
    aheadMs = -HOUR_MS;
    const edited = ['edited', String(Math.floor((Date.now() - aheadMs) / 1000) - 10)];
    const message = { id: 'a'.repeat(64), pubkey: fixture.member.pubkey, kind: 9, content: 'better', created_at: 1 };
    const sending = sendChannelMessage(fixture.sender(), editOf({ ...message, tags: [edited] }, 'best')!);
    sendTime();
    await sending;
    expect(fixture.rows().map(hoursAhead)).toEqual([1]);
  });

  test.each([
    ['with the same clock', 0, -1],
    ['after the clock was corrected', HOUR_MS, 0],
  ])('a message interrupted by a reload gets its date on the next visit, %s', async (_, byMs, hours) => {
    // The closed page must not continue in this process.
    fixture.beforeSigning = () => new Promise(() => {});
    void say('hello');
    await expect.poll(() => fixture.rows()).toHaveLength(1);
    await fixture.reload();
    stop();
    if (byMs) setClockRight(byMs);
    startClock();
    sendTime();
    const stopRecovery = fixture.recover();
    await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
    const rows = await openChatBatch(relays[0].events, fixture.channel, { remember: false });
    expect(rows.map(hoursAhead)).toEqual([hours]);
    stopRecovery();
  });

  describe('and messages disappear after ten minutes', () => {
    const LIFETIME_SECS = 600;
    /** Reads what was sent, as the test relay goes by the device's clock and has dropped these messages as expired. */
    const sentTo = ({ received }: TestRelay) =>
      received.flatMap(([type, event]) => (type === 'EVENT' ? [event as NostrEvent] : []));
    const sayForAWhile = () => {
      const state = { ...fixture.state, metadata: { message_expiration: LIFETIME_SECS } } as unknown as ControlState;
      return sendChannelMessage(fixture.sender({ state }), { content: 'hello' });
    };

    test.each([
      [
        'had no date',
        async () => {
          // The closed page must not continue in this process.
          fixture.beforeSigning = () => new Promise(() => {});
          void sayForAWhile();
          await expect.poll(() => fixture.rows()).toHaveLength(1);
        },
      ],
      [
        'no relay had accepted',
        async () => {
          sendTime();
          const { rumorId } = await sayForAWhile();
          await expect.poll(() => fixture.shownState(rumorId)).toBe('failed');
        },
      ],
    ])('a message that %s before a reload is still sent, with its full lifetime', async (_, write) => {
      scriptAll({ down: true });
      await write();
      await fixture.reload();
      stop();
      startClock();
      scriptAll();
      const stopRecovery = fixture.recover();
      await vi.advanceTimersByTimeAsync(100);
      sendTime();
      const findSent = async () => (await openChatBatch(sentTo(relays[0]), fixture.channel, { remember: false }))[0];
      await expect.poll(findSent).toMatchObject({ content: 'hello' });
      const row = (await findSent())!;
      expect([hoursAhead(row), Number(tagValue(row.tags, 'expiration')) - row.createdAt]).toEqual([-1, LIFETIME_SECS]);
      stopRecovery();
    });
  });
});

describe('sending limits', () => {
  const timeOut = async () => {
    const { community, member, owner } = fixture;
    const untilSecs = Math.floor(Date.now() / 1000) + 600;
    const rumor = buildTimeoutRumor(owner.pubkey, member.pubkey, untilSecs, Date.now());
    const streamKey = currentGuestbookStreamKey(community);
    const wrap = await wrapGuestbookRumor(rumor, streamKey, new SecretKeySigner(owner.sk));
    await ingestPlaneRumors(community.idHex, [openStreamRumor(wrap, streamKey)], 'guestbook');
  };
  const restricted = (): ControlState => {
    const { idHex: channel } = fixture.channel;
    const spell = { kind: 'writer', epoch: 1, pk: newMember().pubkey, root: 0, by: fixture.owner.pubkey } as const;
    const log = { channel, entries: [{ at: 1, spell, extra: {} }], retired: [], extra: {} };
    return { ...fixture.state, writers: new Map([[channel, log]]) };
  };
  const onlyTexts = async () => ({ state: rankedWith(ONLY_TEXTS) });
  test.each<[string, string, () => Promise<Partial<ChannelSender>>, ChannelSendInput?]>([
    ['without a writer key', "Only this channel's writers", async () => ({ state: restricted() })],
    ['without the permission to send', "You can't send messages", async () => ({ state: rankedWith(0n) })],
    [
      'with a file, without the permission to attach files',
      "You can't attach files",
      onlyTexts,
      { content: 'x', extraTags: [['imeta', 'url https://games.example/1', 'm application/webxdc+zip', 'name Chess']] },
    ],
    [
      'in a thread, without the permission to reply there',
      "You can't reply in threads",
      onlyTexts,
      { content: 'x', replyTo: { id: 'a'.repeat(64), kind: 9, pubkey: 'b'.repeat(64), tags: [] } },
    ],
    [
      'with a reaction, without the permission to react',
      "You can't react",
      onlyTexts,
      { content: '+', kind: REACTION_KIND, target: 'a'.repeat(64) },
    ],
    ['during a time-out', "You're timed out here until", () => timeOut().then(() => ({}))],
    [
      'in a dissolved community',
      'has been dissolved',
      () => writeDissolvedAt(fixture.community.idHex, 5).then(() => ({})),
    ],
    ['with a text that is too long', 'too long to send', async () => ({}), { content: 'ж'.repeat(20_500) }],
  ])(
    'a message %s is rejected with a reason, and not stored',
    async (_, reason, prepare, input = { content: 'hello' }) => {
      const sender = fixture.sender(await prepare());
      await expect(sendChannelMessage(sender, input)).rejects.toThrow(reason);
      expect([fixture.rows(), unsentOutboxRows(fixture.member.pubkey, fixture.channel.idHex)]).toEqual([[], []]);
    },
  );

  test('the sixth message of a burst is refused, but reactions are not', async () => {
    for (const text of ['1', '2', '3', '4', '5']) await say(text);
    await expect(say('6')).rejects.toThrow('Try again in 15 seconds.');
    const reaction = await sendChannelMessage(fixture.sender(), { content: '+', kind: 7, target: 'a'.repeat(64) });
    expect(reaction.wrap).toBeDefined();
  });

  test('the longest accepted text fits into its wrap', async () => {
    const empty = buildChannelRumor(
      { content: '' },
      { channel: fixture.channel, sender: fixture.member.pubkey, ms: 5 },
    );
    const room = 40_960 - JSON.stringify(empty).length;
    const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'x'.repeat(room), ms: 5 });
    await expect.poll(() => readOn(relays[0])).toEqual(['x'.repeat(room)]);
    expect(fixture.shownState(rumorId)).toBeUndefined();
    await expect(sendChannelMessage(fixture.sender(), { content: 'x'.repeat(room + 1), ms: 5 })).rejects.toThrow(
      'too long',
    );
  });
});

describe('a failed message from before the channel got a new key', () => {
  const rotated = (): ChannelSender => {
    const key = randomKey32();
    const community = { ...fixture.community, root: key, rootEpoch: 1n };
    const heldRoots = [{ epoch: 1n, key }, ...community.heldRoots];
    const [channel = fixture.channel] = buildCommunityChannelList({ ...community, heldRoots }, fixture.state);
    return fixture.sender({ community: { ...community, heldRoots }, channel });
  };
  const failOne = async () => {
    scriptAll({ down: true });
    const extraTags = [['imeta', 'url https://media.example/a.png']];
    const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'old', extraTags });
    await expect.poll(() => fixture.shownState(rumorId)).toBe('failed');
    scriptAll();
    return rumorId;
  };

  test('is sent again as a new message with its attachments', async () => {
    const rumorId = await failOne();
    const sender = rotated();
    // A double click.
    await Promise.all([retryChannelMessage(sender, rumorId), retryChannelMessage(sender, rumorId)]);
    expect(fixture.rows()).toMatchObject([{ content: 'old', epoch: 1n }]);
    expect(getOutboxEntry(rumorId)).toBeUndefined();
    await expect.poll(() => relays[0].events).toHaveLength(1);
    const [row] = await openChatBatch(relays[0].events, sender.channel);
    expect(row?.tags).toContainEqual(['imeta', 'url https://media.example/a.png']);
  });

  test('is kept as failed if it may no longer be sent', async () => {
    const rumorId = await failOne();
    await writeDissolvedAt(fixture.community.idHex, 5);
    await expect(retryChannelMessage(rotated(), rumorId)).rejects.toThrow('dissolved');
    expect([fixture.rows(), fixture.shownState(rumorId)]).toMatchObject([[{ rumorId, content: 'old' }], 'failed']);
  });
});

describe('after a reload', () => {
  test.each<[string, RelayScript, number]>([
    ['being sent', { silent: true }, 0],
    ['accepted but not verified', { forget: true }, 200],
    ['unsent for lack of a connection', { down: true }, 200],
  ])('a message that was %s reaches the relays', async (_, script, waitMs) => {
    scriptAll(script);
    const { rumorId } = await say('hello');
    await vi.advanceTimersByTimeAsync(waitMs);
    await fixture.reload();
    scriptAll();
    const stop = fixture.recover();
    await vi.advanceTimersByTimeAsync(11_000);
    await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
    await vi.advanceTimersByTimeAsync(11_000);
    await expect.poll(() => getOutboxEntry(rumorId)).toBeUndefined();
    stop();
  });

  test('a message with a lifetime is not given up because of a wrong clock that cannot be corrected', async () => {
    scriptAll({ down: true });
    const state = { ...fixture.state, metadata: { message_expiration: 600 } } as unknown as ControlState;
    const { rumorId } = await sendChannelMessage(fixture.sender({ state }), { content: 'hello' });
    await fixture.reload();
    vi.setSystemTime(Date.now() + 3_600_000);
    scriptAll();
    const stop = fixture.recover();
    const sentTo = ({ received }: TestRelay) => received.filter(([type]) => type === 'EVENT').length;
    await expect.poll(() => relays.map(sentTo)).toEqual([1, 1]);
    expect(getOutboxEntry(rumorId)).toBeDefined();
    stop();
  });

  test('a message is verified on the stream it was sent to, although the keys changed long ago', async () => {
    const { rumorId } = await say('hello');
    await vi.advanceTimersByTimeAsync(200);
    await expect.poll(() => relays.map(({ events }) => events.length)).toEqual([1, 1]);
    fixture.foundAnew(nowSeconds() - 2_592_000);
    await fixture.reload();
    scriptAll({ login: 'streams' });
    const stop = fixture.recover();
    await vi.advanceTimersByTimeAsync(11_000);
    await expect.poll(() => getOutboxEntry(rumorId)).toBeUndefined();
    expect(relays.map(({ events }) => events.length)).toEqual([1, 1]);
    stop();
  });

  test.each<[string, ChannelSendInput]>([
    ['a reaction', { kind: REACTION_KIND, content: '+' }],
    ['a vote', { kind: POLL_RESPONSE_KIND, content: '', extraTags: [['response', 'tea']] }],
    ['an RSVP', { kind: CALENDAR_RSVP_KIND, content: '', extraTags: [['status', 'accepted']] }],
    ['a zap receipt', { kind: ZAP_RECEIPT_KIND, content: 'Thanks' }],
  ])('%s that no relay has accepted is sent automatically', async (_, input) => {
    scriptAll({ down: true });
    const { rumorId } = await sendChannelMessage(fixture.sender(), { ...input, target: 'a'.repeat(64) });
    await fixture.reload();
    scriptAll();
    const stop = fixture.recover();
    const sent = async () => (await openChatBatch(relays[0].events, fixture.channel, { remember: false }))[0]?.rumorId;
    await vi.waitFor(async () => {
      await vi.advanceTimersByTimeAsync(STEP_MS);
      expect(await sent()).toBe(rumorId);
    });
    stop();
  });

  test('what was written before a rule forbade it is still sent', async () => {
    scriptAll({ down: true });
    const extraTags = [['imeta', 'url https://files.example/1', 'x 1']];
    const { rumorId: target } = await sendChannelMessage(fixture.sender(), { content: 'picture', extraTags });
    await sendChannelMessage(fixture.sender(), { kind: REACTION_KIND, content: '+', target });
    fixture.state = rankedWith(ONLY_TEXTS);
    await fixture.reload();
    scriptAll();
    const stop = fixture.recover();
    await vi.waitFor(async () => {
      await vi.advanceTimersByTimeAsync(STEP_MS);
      expect((await readOn(relays[0])).toSorted()).toEqual(['+', 'picture']);
    });
    stop();
  });

  test('a message left unsigned is shown as failed', async () => {
    fixture.beforeSigning = () => new Promise(() => {});
    void say('hello');
    await expect.poll(fixture.rows).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(1_000);
    await fixture.reload();
    const [row] = unsentOutboxRows(fixture.member.pubkey, fixture.channel.idHex);
    expect(row).toMatchObject({ content: 'hello' });
    const rumorId = row?.rumorId as EventId;
    expect(fixture.shownState(rumorId)).toBe('failed');
    fixture.beforeSigning = async () => {};
    await retryChannelMessage(fixture.sender(), rumorId);
    await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
  });

  test('a message that another tab has discarded is not sent', async () => {
    scriptAll({ down: true });
    const [gone, kept] = [await say('gone'), await say('kept')];
    await expect.poll(() => fixture.shownState(kept.rumorId)).toBe('failed');
    await fixture.reload();
    await getLocalDb().kv.delete(CHANNEL_OUTBOX_PREFIX + gone.rumorId);
    scriptAll();
    const stop = fixture.recover();
    await expect.poll(() => readOn(relays[0])).toContain('kept');
    await vi.advanceTimersByTimeAsync(1_000);
    expect([await readOn(relays[0]), getOutboxEntry(gone.rumorId)]).toEqual([['kept'], undefined]);
    stop();
  });

  test('a message that a local key was signing is sent automatically', async () => {
    fixture.beforeSigning = () => new Promise(() => {});
    void say('hello');
    await expect.poll(fixture.rows).toHaveLength(1);
    await fixture.reload();
    const stop = fixture.recover();
    await expect.poll(() => readOn(relays[0])).toEqual(['hello']);
    stop();
  });
});
