import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { getSyncTopicState, startSync } from '#src/core/sync/sync-scheduler.ts';
import { type NotifyCandidate, onNotifyCandidates } from '#src/core/wire/notify-candidates.ts';
import { dmWireInputs } from '#src/core/wire/room-inputs.ts';
import { routeWireEvents } from '#src/core/wire/router.ts';
import { startWire } from '#src/core/wire/start-wire.ts';
import { setWireInputs } from '#src/core/wire/wire-inputs.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { dmArrivalPrefix } from '#src/core/names/kv-prefixes.ts';
import { dmHistoryTopic } from '#src/core/names/wire-scopes.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { noteRelayClosed, noteRelayOpened } from '#src/core/relay/relay-cooldown.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import {
  registerDecryptConsentPrompt,
  resetDecryptConsent,
  setDecryptConsent,
} from '#src/accounts/login/decrypt-consent.ts';
import { giftWrapFor } from '#src/accounts/signers/gift-wrap.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { DM_CALL_KIND } from '../calls/call-notification.ts';
import { closeConnections, Person, withOwnId } from '../person.fixture.ts';
import { sealRumor } from '../protocol/gift-wrap.ts';
import { arrivalTimeOf, byArrival } from '../protocol/rumor.ts';
import { loadArrivalTimes } from '../store/arrival-times.ts';
import { loadDmRows } from '../store/conversation-list.ts';
import { queryDm17Conversation } from '../store/conversation-rows.ts';
import { subscribeOptimisticDmRows } from '../store/store-rows.ts';
import type { Dm17Context, Dm17ConversationRow, Dm17RumorRow } from '../types.ts';
import { readDmCursor } from './dm-cursor.ts';
import { walkDmHistory } from './history-topic.ts';
import { scanDm17Inbox } from './scan-inbox.ts';
import { noteArrivalOf, takeDms } from './take-dms.ts';
import { dm17HistoryWalk } from './walk-history.ts';
import { readInbox, watchDmInbox } from './watch-inbox.ts';

let relays: TestRelay[];
let me: Person;
const ana = new Person();

beforeAll(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
});
beforeEach(() => {
  for (const relay of relays) {
    relay.clear();
    relay.script();
  }
  me = new Person(relays.map(({ url }) => url));
});
afterEach(async () => {
  resetDecryptConsent();
  await runExitResets();
  await closeConnections();
});
afterAll(() => Promise.all(relays.map((relay) => relay.close())));

/** Direct messages from Ana. The dates are those of their wraps. */
const dmsAt = (...dates: readonly number[]): Promise<NostrEvent[]> =>
  Promise.all(dates.map((date, at) => ana.dm(me, ana.rumor([me], { content: `${at}` }), date)));
const received = async (): Promise<string[]> =>
  (await queryDm17Conversation(me.pubkey, [ana.pubkey], {})).map(({ content }) => content).toSorted();
const names = (count: number) => Array.from({ length: count }, (_, at) => `${at}`).toSorted();

test('a new device reads the history later if a relay refuses the first login', async () => {
  const [relay] = relays as [TestRelay];
  relay.script({ login: 'streams', refuseLogins: 'error: busy' });
  relay.add(...(await dmsAt(nowSeconds(), nowSeconds() - 900_000)));
  await scanDm17Inbox(me.context([relay.url]));
  expect(await dm17HistoryWalk(me.context([relay.url]))).toMatchObject({ hasMore: true, hasProgressed: false });
  relay.script({ refuseLogins: undefined });
  await walkToTheEnd(me.context([relay.url]));
  expect(await received()).toEqual(names(2));
});

test('a message that has only expired by a wrong clock is read once the clock is right', async () => {
  onTestFinished(resetClockOffset);
  const rumor = ana.rumor([me], { tags: [['expiration', String(nowSeconds() + 3_600)]] });
  const dms = [await ana.dm(me, rumor)];
  for (const aheadMs of [86_400_000, 0]) {
    setClockOffset(aheadMs);
    await takeDms(me.context(), dms);
  }
  expect(await received()).toEqual(['hello']);
});

async function walkToTheEnd(context: Dm17Context): Promise<void> {
  while ((await dm17HistoryWalk(context)).hasMore);
}

test('a new device gets every message, despite small pages and many messages in one second', async () => {
  const now = nowSeconds();
  const dms = await dmsAt(...Array.from({ length: 30 }, (_, at) => (at < 20 ? now - 500_000 : now - at * 1_000)));
  const [first, second] = relays as [TestRelay, TestRelay];
  first.script({ maxEvents: 4 });
  first.add(...dms.slice(0, 3), ...dms.slice(20));
  second.add(...dms.slice(0, 25));
  const context = me.context();
  expect(await scanDm17Inbox(context)).toBe(true);
  await walkToTheEnd(context);
  expect(await received()).toEqual(names(30));
  // A relay whose history is complete isn't queried again.
  const asked = second.received.length;
  await dm17HistoryWalk(context);
  expect(second.received).toHaveLength(asked);
});

test('a new device with an extension as its signer gets the whole history', async () => {
  setDecryptConsent('allowed');
  const now = nowSeconds();
  const dms = await dmsAt(...Array.from({ length: 1_000 }, (_, at) => now - at * 600));
  for (const relay of relays) relay.add(...dms);
  const context = me.context(undefined, { method: 'extension', openSecretKey: undefined });
  await scanDm17Inbox(context);
  for (let step = 0; step < 40 && (await dm17HistoryWalk(context)).hasMore; step++);
  expect(await received()).toHaveLength(1_000);
});

function goLive(context: Dm17Context): void {
  setWireInputs('test', dmWireInputs(me.pubkey, context.relays, []));
  const releases = [watchDmInbox(context), startWire({ nostr: context.nostr, eventStore: getEventStore() })];
  onTestFinished(() => {
    for (const release of releases) release();
    setWireInputs('test', []);
  });
}

test('a message that is missing from the answer to the live request is still found', async () => {
  const [relay] = relays as [TestRelay];
  const context = me.context([relay.url]);
  // The scan that `goLive` starts is then skipped, because this one was just now.
  await scanDm17Inbox(context);
  const now = nowSeconds();
  const [dm] = await dmsAt(now - 100_000);
  const invites = Array.from({ length: 100 }, (_, at) =>
    withOwnId({ ...dm!, tags: [...dm!.tags, ['k', '3313']], created_at: now - at }),
  );
  relay.add(dm!, ...invites);
  goLive(context);
  await expect.poll(received).toEqual(['0']);
});

test('many messages in a row change the lists only a few times a second', async () => {
  const [relay] = relays as [TestRelay];
  const context = me.context([relay.url]);
  goLive(context);
  const [first, ...others] = await dmsAt(...Array.from({ length: 40 }, () => nowSeconds()));
  relay.add(first!);
  await expect.poll(received).toEqual(['0']);
  let changes = 0;
  onTestFinished(subscribeOptimisticDmRows(me.pubkey, () => changes++));
  const startMs = performance.now();
  for (const dm of others) {
    relay.add(dm);
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
  await expect.poll(received).toEqual(names(40));
  expect(changes).toBeLessThanOrEqual((performance.now() - startMs) / 250 + 1);
});

test('messages sent while the connection was lost arrive soon after the reconnect', async () => {
  const [relay] = relays as [TestRelay];
  const context = me.context([relay.url]);
  goLive(context);
  const now = nowSeconds();
  const [first, ...missed] = await dmsAt(now, ...Array.from({ length: 12 }, () => now), now - 100_000);
  relay.add(first!);
  await expect.poll(received).toEqual(['0']);
  relay.script({ down: true });
  relay.add(...missed);
  relay.script();
  await expect.poll(received).toEqual(names(14));
});

test('a scan of the last minutes hides no messages that arrived while the device slept', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const [relay] = relays as [TestRelay];
  const context = me.context([relay.url]);
  const asleep = nowSeconds();
  const awake = asleep + 259_200;
  const [first, ...others] = await dmsAt(asleep, asleep - 100_000, awake);
  relay.add(first!);
  await scanDm17Inbox(context);
  vi.setSystemTime(awake * 1000);
  relay.add(...others);
  const steadyMs = performance.now() + 60_000;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => steadyMs);
  const scanning = scanDm17Inbox(context);
  clock.mockRestore();
  await scanning;
  await scanDm17Inbox(context, { full: true });
  expect(await received()).toEqual(names(3));
});

test('a clock that was a month ahead hides no messages from that month', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const [relay] = relays as [TestRelay];
  const context = me.context([relay.url]);
  const now = nowSeconds();
  const day = 86_400;
  const [first, missed] = await dmsAt(now, now + 10 * day);
  relay.add(first!);
  vi.setSystemTime((now + 30 * day) * 1000);
  await scanDm17Inbox(context);
  vi.setSystemTime((now + 35 * day) * 1000);
  relay.add(missed!);
  await scanDm17Inbox(context, { full: true });
  expect(await received()).toEqual(names(2));
});

test('a new device finds a message behind many invalid wraps', async () => {
  const [relay] = relays as [TestRelay];
  relay.script({ maxEvents: 10 });
  const now = nowSeconds();
  const [dm] = await dmsAt(now - 1_000);
  const junk = Array.from({ length: 80 }, (_, at) => withOwnId({ ...dm!, content: 'junk', created_at: now - at }));
  relay.add(dm!, ...junk);
  markBootSettled();
  const releases = [startSync(), walkDmHistory(me.context([relay.url]))];
  onTestFinished(() => releases.forEach((release) => release()));
  await expect.poll(received).toEqual(['0']);
});

test('the history of an unreachable relay is read once the relay is reachable', async () => {
  const [relay] = relays as [TestRelay];
  relay.add(...(await dmsAt(nowSeconds() - 900_000)));
  for (let failures = 0; failures < 3; failures++) noteRelayClosed(relay.url);
  markBootSettled();
  const releases = [startSync(), walkDmHistory(me.context([relay.url]))];
  onTestFinished(() => releases.forEach((release) => release()));
  await expect.poll(() => getSyncTopicState(dmHistoryTopic(me.pubkey)).status).toBe('settled');
  noteRelayOpened(relay.url);
  await expect.poll(received).toEqual(['0']);
});

test('a scan completes although one second has more invalid wraps than fit into an answer', async () => {
  const relay = await startTestRelay({ maxEvents: 4 });
  onTestFinished(() => relay.close());
  const now = nowSeconds();
  const [old, late] = await dmsAt(now - 100_000, now - 50_000);
  const junk = Array.from({ length: 12 }, (_, at) => withOwnId({ ...old!, content: `${at}`, created_at: now }));
  const context = me.context([relay.url]);
  relay.add(old!);
  await scanDm17Inbox(context);
  relay.add(late!, ...junk);
  await scanDm17Inbox(context, { full: true });
  expect(await received()).toEqual(names(2));
  expect((await readDmCursor(me.pubkey)).relayNewest).toEqual({ [relay.url]: now });
});

test('a wrap that is dated in the future hides no other messages', async () => {
  const now = nowSeconds();
  const [ahead, ...others] = await dmsAt(now + 9_000_000, now - 100_000, now - 5);
  relays[0]?.add(ahead!);
  const context = me.context();
  await scanDm17Inbox(context);
  relays[0]?.add(...others);
  await scanDm17Inbox(context, { full: true });
  expect(await received()).toEqual(names(3));
});

test('messages wait for an unavailable signer, and an invalid wrap does not block them', async () => {
  setDecryptConsent('allowed');
  const now = nowSeconds();
  const dms = await dmsAt(now - 10, now - 20, now - 30);
  const junk = withOwnId({ ...dms[0]!, content: 'no cipher text', created_at: now - 15 });
  relays[0]?.add(...dms, junk);
  let isAway = true;
  const { nip44 } = me.signer;
  const decrypt = (peer: string, text: string) =>
    isAway ? Promise.reject(new Error('timed out')) : nip44!.decrypt(peer, text);
  const signer = { ...me.signer, nip44: { ...nip44, decrypt } } as Dm17Context['signer'];
  const context = me.context(undefined, { signer, method: 'bunker', openSecretKey: undefined });
  expect(await scanDm17Inbox(context)).toBe(false);
  expect((await dm17HistoryWalk(context)).hasProgressed).toBe(false);
  isAway = false;
  expect(await scanDm17Inbox(context)).toBe(true);
  expect(await received()).toEqual(names(3));
  expect(await takeDms(context, [junk])).toMatchObject({ isDone: true, unopened: 0 });
});

test('a message waits for a signer that repeatedly stops answering', async () => {
  setDecryptConsent('allowed');
  relays[0]?.add(...(await dmsAt(nowSeconds() - 10)));
  const { nip44 } = me.signer;
  // Answers only the second request, which checks whether the signer is available.
  let requests = 0;
  const decrypt = (peer: string, text: string) =>
    ++requests === 2 || requests > 4 ? nip44!.decrypt(peer, text) : Promise.reject(new Error('timed out'));
  const signer = { ...me.signer, nip44: { ...nip44, decrypt } } as Dm17Context['signer'];
  const context = me.context(undefined, { signer, method: 'bunker', openSecretKey: undefined });
  expect(await scanDm17Inbox(context)).toBe(false);
  expect(await scanDm17Inbox(context)).toBe(true);
  expect(await received()).toEqual(names(1));
});

test('messages wait while the signer uses another account', async () => {
  setDecryptConsent('allowed');
  relays[0]?.add(...(await dmsAt(nowSeconds() - 10)));
  const outside = { method: 'extension', openSecretKey: undefined } as const;
  expect(await scanDm17Inbox(me.context(undefined, { ...outside, signer: new Person().signer }))).toBe(false);
  expect(await scanDm17Inbox(me.context(undefined, outside))).toBe(true);
  expect(await received()).toEqual(names(1));
});

test('the inbox of an extension user is not requested before the user allows decryption', async () => {
  relays[0]?.add(...(await dmsAt(nowSeconds())));
  const context = me.context(undefined, { method: 'extension', openSecretKey: undefined });
  expect(await scanDm17Inbox(context)).toBe(false);
  expect(JSON.stringify(relays[0]?.received)).not.toContain(me.pubkey);
  setDecryptConsent('allowed');
  expect(await scanDm17Inbox(context)).toBe(true);
  expect(await received()).toEqual(names(1));
});

test('the copy of a call that relays store is not opened', async () => {
  const seal = await sealRumor(ana.rumor([me], { kind: DM_CALL_KIND, content: 'offer' }), me.pubkey, ana.signer);
  const wrap = await giftWrapFor(me.pubkey, seal, { tags: [['k', `${DM_CALL_KIND}`]] });
  expect(await takeDms(me.context(), [wrap])).toEqual({ isDone: true, opened: 0, unopened: 0 });
});

test('a message that arrives while the inbox is open is decrypted once the user agrees', async () => {
  const context = me.context([], { method: 'bunker', openSecretKey: undefined });
  let isAsked = false;
  const releases = [watchDmInbox(context), registerDecryptConsentPrompt(() => (isAsked = true))];
  onTestFinished(() => releases.forEach((release) => release()));
  const [unread, read] = await dmsAt(nowSeconds(), nowSeconds());
  const arrive = (dm: NostrEvent) =>
    routeWireEvents(new Promise(() => {}), [dm], { relay: relays[0]!.url, live: true });
  await arrive(unread!);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(isAsked).toBe(false);
  releases.push(readInbox());
  await arrive(read!);
  await expect.poll(() => isAsked).toBe(true);
  setDecryptConsent('allowed');
  await expect.poll(received).toEqual(['1']);
});

test('onNotifyCandidates reports new messages from others, but no history and no own messages', async () => {
  const heard: NotifyCandidate[] = [];
  const release = onNotifyCandidates((candidates) => heard.push(...candidates));
  const [old, fresh] = await dmsAt(nowSeconds() - 900_000, nowSeconds());
  const own = await me.dm(me, me.rumor([ana]));
  const context = me.context();
  await takeDms(context, [old!], { isHistory: true });
  await takeDms(context, [fresh!, own]);
  release();
  expect(heard).toMatchObject([
    { plane: 'dm', author: ana.pubkey, body: '1', roomKey: `dm:${ana.pubkey}`, wrapId: fresh?.id },
  ]);
});

test('a late message is sorted by its arrival, and an edited one by its original date', async () => {
  const now = nowSeconds();
  const [late, changed] = [[], [['edited', `${now}`]]].map((tags) =>
    ana.rumor([me], { content: `${tags.length}`, createdAt: now - 600, tags }),
  );
  const dms = [await ana.dm(me, late!), await ana.dm(me, changed!)];
  noteArrivalOf(dms, now);
  await takeDms(me.context(), dms);
  const rows = await queryDm17Conversation(me.pubkey, [ana.pubkey], {});
  expect(Object.fromEntries(rows.map(({ arrivedAt, content }) => [content, arrivedAt]))).toEqual({ 0: now });
});

test.each([
  ['within a few seconds', [0, 1, 2, 3]],
  ['before a slow relay answers', [-3, -2, -1, 0]],
  ['while offline', [-600, -300, -299, -298]],
])('messages that are written %s stay in order', async (_, dates) => {
  const now = nowSeconds();
  const rumors = dates.map((at) => ana.rumor([me], { content: `${at}`, createdAt: now + at }));
  const dms = await Promise.all(rumors.map((rumor) => ana.dm(me, rumor)));
  noteArrivalOf(dms, now);
  await takeDms(me.context(), dms.toReversed());
  const rows = await queryDm17Conversation(me.pubkey, [ana.pubkey], {});
  expect(rows.toSorted(byArrival).map(({ content }) => Number(content))).toEqual(dates);
  const [{ latest }] = (await loadDmRows(me.pubkey)) as [Dm17ConversationRow];
  expect(latest.content).toBe(`${dates.at(-1)}`);
});

test('a message that is sent again keeps its position', async () => {
  const now = nowSeconds();
  const rumor = ana.rumor([me], { createdAt: now - 600 });
  await takeDms(me.context(), [await ana.dm(me, rumor)]);
  const shown: Dm17RumorRow[] = [];
  const release = subscribeOptimisticDmRows(me.pubkey, (rows) => shown.push(...rows));
  const again = await ana.dm(me, rumor);
  noteArrivalOf([again], now);
  await takeDms(me.context(), [again]);
  release();
  const rows = await queryDm17Conversation(me.pubkey, [ana.pubkey], {});
  expect([...shown, ...rows].map(arrivalTimeOf)).toEqual([now - 600, now - 600]);
});

test('a message keeps the arrival time that the phone recorded while the app slept', async () => {
  const now = nowSeconds();
  const shell = installPhoneShell('android', { App: {} });
  const stopWatching = watchDmInbox(me.context([]));
  onTestFinished(() => {
    stopWatching();
    shell.remove();
  });
  await loadArrivalTimes(me.pubkey);
  const rumor = ana.rumor([me], { createdAt: now - 600 });
  const arrival = { at: now - 60, sent: now - 600, conv: ana.pubkey, in: true };
  await getLocalDb().kv.set(dmArrivalPrefix(me.pubkey) + rumor.id, arrival);
  shell.emit('App', 'appStateChange', { isActive: true });
  await takeDms(me.context(), [await ana.dm(me, rumor)]);
  const rows = await queryDm17Conversation(me.pubkey, [ana.pubkey], {});
  expect(rows.map(({ arrivedAt }) => arrivedAt)).toEqual([now - 60]);
});

test.each([
  ['message', []],
  ['edited message', [['edited', '1']]],
])('a %s that is dated in the future is sorted by its arrival', async (_, tags) => {
  const now = nowSeconds();
  relays[0]?.add(await ana.dm(me, ana.rumor([me], { createdAt: now + 1_000, tags })));
  await scanDm17Inbox(me.context());
  const [row] = await queryDm17Conversation(me.pubkey, [ana.pubkey], {});
  expect(arrivalTimeOf(row!) - now).toBeLessThan(100);
});

test('a relay that hides messages until the login does not count as read', async () => {
  const [relay] = relays as [TestRelay];
  relay.script({ login: 'streams' });
  relay.add(...(await dmsAt(nowSeconds() - 900_000)));
  let approve = () => {};
  const approval = new Promise<void>((resolve) => {
    approve = resolve;
  });
  const signEvent = me.signer.signEvent.bind(me.signer);
  me.signer.signEvent = (template) => approval.then(() => signEvent(template));
  const context = me.context([relay.url]);
  expect(await dm17HistoryWalk(context)).toMatchObject({ hasMore: true, hasProgressed: false });
  approve();
  await expect.poll(() => dm17HistoryWalk(context)).toMatchObject({ hasMore: false });
  expect(await received()).toEqual(names(1));
});
