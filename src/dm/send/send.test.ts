import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds, resetClockOffset, setClockOffset, sleep } from '#src/core/clock.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { owedEventsPrefix } from '#src/core/names/kv-prefixes.ts';
import { startOutboxRetry } from '#src/core/publish/outbox-retry.ts';
import { noteRelayOpened } from '#src/core/relay/relay-cooldown.ts';
import { setClockRelays, watchRelayClock } from '#src/core/relay/relay-clock.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { refuseToActFor, requireAccountInUse } from '#src/accounts/signers/left-accounts.ts';
import { SignerSilentError } from '#src/accounts/signers/signer-silence.ts';
import { presentToasts } from '#src/shell/ui/toasts/toast.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { foldConversation } from '../conversation/fold-conversation.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { sendLegacyMessage, watchLegacyOutbox } from '../legacy/legacy-outbox.ts';
import { scanDm17Inbox } from '../inbox/scan-inbox.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { openGiftWrap } from '../protocol/open-gift-wrap.ts';
import { dm17RowOf } from '../protocol/rumor.ts';
import { loadDmRows } from '../store/conversation-list.ts';
import { queryDm17Conversation } from '../store/conversation-rows.ts';
import { dmOutboxReady, subscribeDmOutbox, type UnsentDm, unsentDmsOf } from './dm-outbox.ts';
import { discardDm, retryDm, watchDmOutbox } from './send-dm.ts';
import type { Dm17RumorRow } from '../types.ts';
import type { DmDelivery } from './types.ts';
import { countUnsentDms, discardUnsentDms } from './unsent-dms.ts';
import {
  type DmWriter,
  writeAppUpdate,
  writeDeletion,
  writeEdit,
  writeMessage,
  writeReaction,
} from './write-in-conversation.ts';

let home: TestRelay;
let away: TestRelay;
let [me, ana, bo] = [new Person(), new Person(), new Person()];

beforeAll(async () => {
  [home, away] = [await startTestRelay(), await startTestRelay()];
});
beforeEach(() => {
  home.script();
  away.script();
  me = new Person([home.url]);
  ana = new Person([away.url]);
  bo = new Person([home.url]);
});
afterEach(async () => {
  await runExitResets();
  await closeConnections();
});
afterAll(() => Promise.all([home.close(), away.close()]));

const peersOf = (...people: readonly Person[]) => people.map(({ pubkey }) => pubkey).toSorted();
const writerTo = (people: readonly Person[], changes: Partial<DmDelivery> = {}): DmWriter => ({
  delivery: me.delivery([ana, bo], changes),
  peers: peersOf(...people),
  lifetimeSecs: 0,
});
const unsentTo = (...people: readonly Person[]) => unsentDmsOf(me.pubkey, joinPeerKey(peersOf(...people)));
const statusTo = (...people: readonly Person[]) => unsentTo(...people).map(({ status }) => status);

/** The messages that a user sees after a full scan of the inbox. */
async function readBy(reader: Person, ...others: readonly Person[]): Promise<string[]> {
  await scanDm17Inbox(reader.context(), { full: true });
  const rows = await queryDm17Conversation(reader.pubkey, peersOf(...others), {});
  return foldConversation(rows, 0).messages.map(({ content }) => content);
}
const addressedTo = (relay: TestRelay, { pubkey }: Person) =>
  relay.events.filter(({ tags }) => tags.some(([name, value]) => name === 'p' && value === pubkey));

const signerThat = (signEvent: Signer['signEvent']): Signer => ({
  getPublicKey: async () => me.pubkey,
  nip44: me.signer.nip44!,
  signEvent,
});

/** Clears what is in memory and keeps what is stored. */
async function reload(): Promise<void> {
  await closeConnections();
  await runExitResets();
  resetKvPrefixMaps();
  await dmOutboxReady();
}

test('a message arrives at the recipient’s relays and on the author’s own devices', async () => {
  writeMessage(writerTo([ana]), 'hello');
  writeMessage(writerTo([ana]), 'hello');
  expect(unsentTo(ana)).toMatchObject([{ entry: { rumors: [{ content: 'hello' }] }, status: undefined }, {}]);
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  expect(await readBy(ana, me)).toEqual(['hello', 'hello']);
  expect(await readBy(me, ana)).toEqual(['hello', 'hello']);
  expect(addressedTo(home, me)).toHaveLength(2);
});

test('with a local key, a message is sent before it is rendered', async () => {
  const seen: string[] = [];
  const release = subscribeDmOutbox(() => seen.push('drawn'));
  const event = async () => void seen.push('left');
  const pool = { relay: () => ({ event }) } as unknown as DmDelivery['pool'];
  writeMessage(writerTo([ana], { pool }), 'hello');
  await expect.poll(() => seen).toContain('drawn');
  release();
  expect(seen[0]).toBe('left');
});

test('an inbox relay that was away gets later what another one has, except for deleted messages', async () => {
  setActivePubkey(me.pubkey);
  onTestFinished(() => setActivePubkey(null));
  ana = new Person([home.url, away.url]);
  away.script({ down: true });
  writeMessage(writerTo([ana]), 'deleted');
  writeMessage(writerTo([ana]), 'hello');
  await expect.poll(() => statusTo(ana)).toEqual([]);
  const [, { rumorId }] = (await queryDm17Conversation(me.pubkey, peersOf(ana), {})) as [Dm17RumorRow, Dm17RumorRow];
  await writeDeletion(writerTo([ana]), rumorId, 14);
  await expect.poll(() => addressedTo(home, ana)).toHaveLength(3);
  await expect.poll(() => getLocalDb().kv.list({ prefix: owedEventsPrefix(me.pubkey) })).toHaveLength(3);
  await reload();
  away.script();
  noteRelayOpened(away.url); // Ends its cooldown.
  const { delivery } = writerTo([ana]);
  const stops = [watchDmOutbox(delivery), startOutboxRetry(delivery.pool as RelayPool, 8_000)];
  onTestFinished(() => stops.forEach((stop) => stop()));
  await expect.poll(() => getLocalDb().kv.list({ prefix: owedEventsPrefix(me.pubkey) })).toHaveLength(0);
  expect(addressedTo(away, ana)).toHaveLength(2);
});

test('messages that are written in quick succession keep their order', async () => {
  const texts = Array.from({ length: 20 }, (_, at) => `${at}`);
  for (const text of texts) writeMessage(writerTo([ana]), text);
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  // The conversation hasn't rendered the others yet, so `latest` is missing.
  writeMessage(writerTo([ana]), 'last');
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  for (const [reader, other] of [
    [ana, me],
    [me, ana],
  ] as const) {
    expect(await readBy(reader, other)).toEqual([...texts, 'last']);
    expect(await loadDmRows(reader.pubkey)).toMatchObject([{ latest: { content: 'last' } }]);
  }
});

test('a message fails while the recipient’s relay is down, and is sent once the relay is back', async () => {
  away.script({ down: true });
  writeMessage(writerTo([ana]), 'are you there?');
  await expect.poll(() => statusTo(ana)).toEqual(['failed']);
  expect(addressedTo(home, ana)).toHaveLength(1);
  expect(addressedTo(home, me)).toEqual([]);
  expect(await queryDm17Conversation(me.pubkey, [ana.pubkey], {})).toEqual([]);

  away.script();
  await reload();
  expect(unsentTo(ana)).toHaveLength(1);
  const release = watchDmOutbox(me.delivery([ana]));
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  release();
  expect(await readBy(ana, me)).toEqual(['are you there?']);
});

test('countUnsentDms counts private and legacy messages, but no reactions', async () => {
  away.script({ down: true });
  const writer = writerTo([ana]);
  writeMessage(writer, 'not yet');
  writeReaction(writer, { id: 'a'.repeat(64), kind: 14 }, '+', []);
  const message = { peer: ana.pubkey, text: 'the old way', createdAt: nowSeconds() };
  sendLegacyMessage(writer.delivery, getEventStore(), message);
  await expect.poll(() => statusTo(ana)).toEqual(['failed', 'failed']);
  expect(await countUnsentDms(me.pubkey)).toBe(2);
  expect(await countUnsentDms(ana.pubkey)).toBe(0);
  away.script();
  const releases = [watchDmOutbox(writer.delivery), watchLegacyOutbox(writer.delivery, getEventStore())];
  await expect.poll(() => countUnsentDms(me.pubkey)).toBe(0);
  for (const release of releases) release();
});

test('discardUnsentDms deletes the unsent messages of the given account', async () => {
  away.script({ down: true });
  writeMessage(writerTo([ana]), 'better not');
  sendLegacyMessage(me.delivery([ana]), getEventStore(), { peer: ana.pubkey, text: 'nor this', createdAt: 1 });
  await expect.poll(() => statusTo(ana)).toEqual(['failed']);
  await discardUnsentDms(ana.pubkey);
  expect(await countUnsentDms(me.pubkey)).toBe(2);
  await discardUnsentDms(me.pubkey);
  await reload();
  expect(await countUnsentDms(me.pubkey)).toBe(0);
});

test('a reload while a message is being sent neither loses nor duplicates it', async () => {
  away.script({ delayMs: 1_000 });
  writeMessage(writerTo([ana]), 'once');
  // The relay has the message, but its answer comes too late.
  await expect.poll(() => addressedTo(away, ana)).toHaveLength(1);
  await reload();
  expect(statusTo(ana)).toEqual(['pending']);
  away.script();
  const release = watchDmOutbox(me.delivery([ana]));
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  release();
  expect(await readBy(ana, me)).toEqual(['once']);
});

test('a clock that runs ahead does not discard an unsent disappearing message', async () => {
  const HOUR_MS = 3_600_000;
  away.script({ down: true });
  writeMessage({ ...writerTo([ana]), lifetimeSecs: 600 }, 'not yet over');
  await expect.poll(() => statusTo(ana)).toEqual(['failed']);
  away.script();
  await reload();

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + HOUR_MS });
  vi.stubGlobal('sarvikDesktop', {
    httpDate: () => sleep(200).then(() => ({ date: new Date(Date.now() - HOUR_MS).toUTCString() })),
  });
  setClockRelays(['wss://a.example', 'wss://b.example', 'wss://c.example']);
  const releases = [watchRelayClock(), watchDmOutbox(me.delivery([ana]))];
  // The test relay uses the same wrong clock and doesn't keep the message, so only the attempt is checked.
  await expect.poll(() => away.received.some(([type]) => type === 'EVENT')).toBe(true);
  for (const release of releases) release();
  resetClockOffset();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['sent again', (delivery: DmDelivery, row: Dm17RumorRow) => retryDm(delivery, row.rumorId), 'hello'],
  ['changed', (delivery: DmDelivery, row: Dm17RumorRow) => writeEdit(writerTo([ana], delivery), row, 'hi'), 'hi'],
])('a message that expires before it is sent is kept, and its timer restarts when it is %s', async (_, act, text) => {
  away.script({ down: true });
  writeMessage({ ...writerTo([ana]), lifetimeSecs: 40 }, 'hello');
  await expect.poll(() => statusTo(ana)).toEqual(['failed']);
  onTestFinished(resetClockOffset);
  setClockOffset(60_000);
  away.script();
  const delivery = me.delivery([ana]);
  const release = watchDmOutbox(delivery);
  await expect(expect.poll(() => unsentTo(ana), { timeout: 1_000 }).toEqual([])).rejects.toThrow();
  const [{ entry, status }] = unsentTo(ana) as [UnsentDm];
  const shown = foldConversation([dm17RowOf(entry.rumors[0]!, me.pubkey)!], nowSeconds()).messages;
  expect([status, shown.length]).toEqual(['failed', 1]);
  act(delivery, shown[0]!);
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  release();
  expect(await readBy(ana, me)).toEqual([text]);
  const [row] = await queryDm17Conversation(ana.pubkey, [me.pubkey], {});
  expect(expirationOf(row!.tags)).toBe(row!.createdAt + 40);
});

test('a message that the signer missed is signed only after the user retries', async () => {
  const signer = { ...me.signer, nip44: undefined };
  writeMessage(writerTo([ana], { method: 'bunker', signer: signer as never }), 'signed later');
  await expect.poll(() => statusTo(ana)).toEqual(['failed']);
  const delivery = me.delivery([ana], { method: 'bunker' });
  const release = watchDmOutbox(delivery);
  await expect(expect.poll(() => unsentTo(ana), { timeout: 500 }).toEqual([])).rejects.toThrow();
  retryDm(delivery, unsentTo(ana)[0]!.entry.id);
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  release();
  expect(await readBy(ana, me)).toEqual(['signed later']);
});

test('a deletion that the signer missed is sent together with the next message', async () => {
  writeMessage(writerTo([bo]), 'oops');
  await expect.poll(() => unsentTo(bo)).toEqual([]);
  const [row] = await queryDm17Conversation(me.pubkey, [bo.pubkey], {});
  const signer = signerThat(() => Promise.reject(new SignerSilentError('Signer timed out')));
  await writeDeletion(writerTo([bo], { method: 'bunker', signer }), row!.rumorId, 14);
  await expect.poll(() => statusTo(bo)).toEqual(['failed']);
  writeMessage(writerTo([bo], { method: 'bunker' }), 'better');
  await expect.poll(() => unsentTo(bo)).toEqual([]);
  expect(await readBy(bo, me)).toEqual(['better']);
});

const noAnswer = () => new Promise<never>(() => {});
const leaveAccount = async () => {
  refuseToActFor(me.pubkey);
  requireAccountInUse(me.pubkey);
  return noAnswer();
};

test.each<[string, () => Promise<never>, (() => Promise<never>) | undefined, string[], string[]]>([
  ['a closed page reaches the recipient', noAnswer, undefined, [], []],
  ['a page whose account was left reaches the recipient', leaveAccount, undefined, [], []],
  [
    'a closed page is taken back if the signer refuses it',
    noAnswer,
    () => Promise.reject(new Error('declined')),
    ['oops'],
    ["The message couldn't be deleted"],
  ],
])('a deletion left unsigned by %s at the next start', async (_, firstAnswer, answer, left, notices) => {
  const titles: unknown[] = [];
  onTestFinished(presentToasts({ show: ({ title }) => void titles.push(title), dismiss: () => {} }));
  writeMessage(writerTo([bo]), 'oops');
  await expect.poll(() => unsentTo(bo)).toEqual([]);
  const [row] = await queryDm17Conversation(me.pubkey, [bo.pubkey], {});
  const signer = signerThat(firstAnswer);
  await writeDeletion(writerTo([bo], { method: 'bunker', signer }), row!.rumorId, 14);
  await reload();
  const delivery = me.delivery([bo], { method: 'bunker', ...(answer && { signer: signerThat(answer) }) });
  onTestFinished(watchDmOutbox(delivery));
  await expect.poll(() => unsentTo(bo)).toEqual([]);
  await expect.poll(() => readBy(me, bo)).toEqual(left);
  expect(await readBy(bo, me)).toEqual(left);
  expect(titles).toEqual(notices);
});

test.each<[string, (writer: DmWriter) => void, string]>([
  [
    'a reaction',
    (writer) => writeReaction(writer, { id: 'a'.repeat(64), kind: 14 }, '+', []),
    "Your reaction wasn't sent",
  ],
  ['a move in a mini-app', (writer) => writeAppUpdate(writer, 'chess', '{}'), "What you did in the app wasn't sent"],
])('%s that the signer refuses is taken back, with a notice', async (_, write, notice) => {
  const titles: unknown[] = [];
  onTestFinished(presentToasts({ show: ({ title }) => void titles.push(title), dismiss: () => {} }));
  write(writerTo([bo], { method: 'bunker', signer: signerThat(() => Promise.reject(new Error('declined'))) }));
  await expect.poll(() => titles.at(-1)).toBe(notice);
  expect(unsentTo(bo)).toEqual([]);
});

test('discardDm also deletes an unsent message where it has already arrived', async () => {
  away.script({ down: true });
  const writer = writerTo([ana, bo]);
  writeMessage(writer, 'oops');
  await expect.poll(() => statusTo(ana, bo)).toEqual(['failed']);
  expect(await readBy(bo, ana, me)).toEqual(['oops']);
  away.script();
  discardDm(writer.delivery, unsentTo(ana, bo)[0]!.entry.id);
  await expect.poll(() => unsentTo(ana, bo)).toEqual([]);
  expect(await readBy(bo, ana, me)).toEqual([]);
  expect(await readBy(me, ana, bo)).toEqual([]);
});

test('editing and deleting a message also applies to the recipient', async () => {
  const writer = writerTo([bo]);
  writeMessage(writer, 'first');
  await expect.poll(() => unsentTo(bo)).toEqual([]);
  const [row] = await queryDm17Conversation(me.pubkey, [bo.pubkey], {});
  writeEdit(writer, row!, 'better');
  await expect.poll(() => unsentTo(bo)).toEqual([]);
  expect(await readBy(bo, me)).toEqual(['better']);
  const edited = (await queryDm17Conversation(me.pubkey, [bo.pubkey], {})).find(({ content }) => content === 'better');
  await writeDeletion(writer, edited?.rumorId as EventId, 14);
  await expect.poll(() => unsentTo(bo)).toEqual([]);
  expect(await readBy(bo, me)).toEqual([]);
});

test.each([
  ['sent again', retryDm, 'better'],
  ['discarded', discardDm, 'first'],
])('an edit that misses one group member is not duplicated for the others when it is %s', async (_, act, last) => {
  const writer = writerTo([ana, bo]);
  writeMessage(writer, 'first');
  await expect.poll(() => unsentTo(ana, bo)).toEqual([]);
  away.script({ refuseEvents: 'blocked: not today' });
  const [row] = await queryDm17Conversation(me.pubkey, peersOf(ana, bo), {});
  writeEdit(writer, row!, 'better');
  await expect.poll(() => statusTo(ana, bo)).toEqual(['failed']);
  expect(await readBy(bo, ana, me)).toEqual(['better']);
  expect(addressedTo(home, me)).toHaveLength(3);

  away.script();
  act(writer.delivery, unsentTo(ana, bo)[0]!.entry.id);
  await expect.poll(() => unsentTo(ana, bo)).toEqual([]);
  expect(await readBy(ana, bo, me)).toEqual([last]);
  expect(await readBy(me, ana, bo)).toEqual(['better']);
  expect(addressedTo(home, me)).toHaveLength(3);
});

test('a message that is deleted while its edit is unsent does not reappear', async () => {
  const writer = writerTo([ana]);
  writeMessage(writer, 'first');
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  away.script({ refuseEvents: 'blocked: not today' });
  const [row] = await queryDm17Conversation(me.pubkey, [ana.pubkey], {});
  writeEdit(writer, row!, 'better');
  await expect.poll(() => statusTo(ana)).toEqual(['failed']);
  away.script();
  await writeDeletion(writer, unsentTo(ana)[0]!.entry.id, 14);
  expect(await loadDmRows(me.pubkey)).toEqual([]);
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  expect(await readBy(ana, me)).toEqual([]);
  expect(await readBy(me, ana)).toEqual([]);
});

test.each([
  ['edited again', 'best'],
  ['deleted', undefined],
])('an edit that the author’s own devices lack leaves no older text there when it is %s', async (_, last) => {
  const writer = writerTo([ana]);
  writeMessage(writer, 'first');
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  home.script({ down: true });
  const rowOf = async (text: string) =>
    (await queryDm17Conversation(me.pubkey, [ana.pubkey], {})).find(({ content }) => content === text)!;
  writeEdit(writer, await rowOf('first'), 'better');
  await expect.poll(() => unsentTo(ana)).toMatchObject([{ entry: { state: 'arrived' } }]);
  await expect.poll(() => rowOf('better')).toBeDefined();
  const edited = await rowOf('better');
  if (last) writeEdit(writer, edited, last);
  else await writeDeletion(writer, edited.rumorId, edited.kind);
  home.script();
  await reload();
  const release = watchDmOutbox(me.delivery([ana]));
  await expect.poll(() => unsentTo(ana)).toEqual([]);
  release();
  const opened = await Promise.all(addressedTo(home, me).map((wrap) => openGiftWrap(wrap, me.signer, me.pubkey)));
  const rows = opened.flatMap((result) => ('row' in result ? [result.row] : []));
  expect(foldConversation(rows, 0).messages.map(({ content }) => content)).toEqual(last ? [last] : []);
  expect(await readBy(ana, me)).toEqual(last ? [last] : []);
});

test('a note to self is sent to the account’s own relays', async () => {
  writeMessage(writerTo([me]), 'milk');
  await expect.poll(() => unsentTo(me)).toEqual([]);
  expect(addressedTo(home, me)).toHaveLength(1);
  expect(await readBy(me, me)).toEqual(['milk']);
});
