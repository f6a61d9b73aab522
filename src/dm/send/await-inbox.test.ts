import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { fetchPeerDmRelays, knownPeerDmRelays } from '#src/accounts/lists/dm-relays/peer-dm-relays.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { CachingQueryLayer } from '#src/core/relay/caching-query-layer.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { scanDm17Inbox } from '../inbox/scan-inbox.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { openGiftWrap } from '../protocol/open-gift-wrap.ts';
import { queryDm17Conversation } from '../store/conversation-rows.ts';
import { isAwaitingInboxes, watchAwaitedInboxes } from './await-inbox.ts';
import { unsentDmsOf } from './dm-outbox.ts';
import type { DmDelivery } from './types.ts';
import { writeDeletion, writeMessage } from './write-in-conversation.ts';

/** A local relay on this port counts as a public one, as in a build for the local network. */
const ANAS_PORT = await vi.hoisted(async () => {
  const { createServer } = await import('node:net');
  const server = createServer().listen(0);
  const { port } = server.address() as { port: number };
  server.close();
  Object.assign(globalThis, { ENV: { LOCAL_HOSTS: `localhost:${port}` } });
  return port;
});

/** The sender's two relays, and the one on which Ana wants to receive messages. */
let open: TestRelay;
let refusing: TestRelay;
let anas: TestRelay;
beforeAll(async () => {
  [open, refusing, anas] = await Promise.all([startTestRelay(), startTestRelay(), startTestRelay({ port: ANAS_PORT })]);
});
afterEach(async () => {
  await runExitResets();
  await closeConnections();
});
afterAll(() => Promise.all([open, refusing, anas].map((relay) => relay.close())));

const NOBODY: ReadonlySet<string> = new Set();
const noAnswer = new Promise<never>(() => {});
function searchBy(me: Person): DmDelivery['inboxRelaysOf'] {
  const pool = new CachingQueryLayer(me.context().nostr as RelayPool, getEventStore());
  return (pubkey, followPeerRelays = true) =>
    fetchPeerDmRelays(pool, pubkey, me.inbox, undefined, { followPeerRelays });
}

test.each([
  ['refuses reads', undefined],
  ['never answers', noAnswer],
])(
  'a message does not wait for a relay that may have its reader’s list and %s, and arrives weeks later',
  async (_, firstAnswer) => {
    const [me, ana, ben] = [new Person([open.url, refusing.url]), new Person([anas.url]), new Person([open.url])];
    const list = { kind: 10_050, created_at: 1_000, content: '', tags: [['relay', anas.url]] };
    refusing.add(signWithSecretKey(list, ana.secretKey, ana.pubkey));
    refusing.script({ closeRequests: 'restricted: this relay only accepts events' });
    const search = searchBy(me);
    const inboxRelaysOf = vi.fn<DmDelivery['inboxRelaysOf']>((pubkey) => firstAnswer ?? search(pubkey));
    const delivery = me.delivery([], { inboxRelaysOf });
    const receivedBy = async (person: Person) => {
      await scanDm17Inbox(person.context(), { full: true, interactive: true });
      return (await queryDm17Conversation(person.pubkey, [me.pubkey], {})).length;
    };
    for (const { pubkey } of [ana, ben]) {
      writeMessage({ delivery, peers: [pubkey], lifetimeSecs: 0 }, 'hello');
      await expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([pubkey]))).toEqual([]);
    }
    expect(await Promise.all([ana, ben].map(receivedBy))).toEqual([0, 1]);

    const visitAfter = async (days: number) => {
      await runExitResets();
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * 86_400_000 });
      onTestFinished(() => void vi.useRealTimers());
      return watchAwaitedInboxes(delivery, NOBODY);
    };
    inboxRelaysOf.mockReset().mockImplementation(search);
    const endVisit = await visitAfter(20);
    await expect.poll(() => inboxRelaysOf.mock.settledResults[0]?.type).toBe('fulfilled');
    endVisit();

    refusing.script();
    onTestFinished(await visitAfter(5));
    await expect.poll(() => receivedBy(ana)).toBe(1);
    await expect.poll(() => isAwaitingInboxes(me.pubkey)).toBe(false);
  },
);

const arrivedFor = ({ pubkey }: Person) => anas.events.filter(({ tags }) => tags.some(([, value]) => value === pubkey));

test('a message goes to the relays that its reader is known to use if the search for newer ones takes long', async () => {
  const [me, ana] = [new Person([open.url]), new Person([anas.url])];
  const list = { kind: 10_050, created_at: 1_000, content: '', tags: [['relay', anas.url]] };
  await (await getEventStore()).event(signWithSecretKey(list, ana.secretKey, ana.pubkey));
  let endSearch = () => {};
  const search = new Promise<void>((resolve) => (endSearch = resolve));
  const inboxRelaysOf = (reader: Pubkey) => search.then(() => knownPeerDmRelays(reader));
  writeMessage({ delivery: me.delivery([], { inboxRelaysOf }), peers: [ana.pubkey], lifetimeSecs: 0 }, 'hello');
  await expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([ana.pubkey]))).toEqual([]);
  expect(arrivedFor(ana)).toHaveLength(1);

  endSearch();
  await expect.poll(() => isAwaitingInboxes(me.pubkey)).toBe(false);
  expect(arrivedFor(ana)).toHaveLength(1);
});

test('of a message that is deleted during the search, its reader only gets the deletion', async () => {
  const [me, ana] = [new Person([open.url]), new Person([anas.url])];
  let endSearch = () => {};
  const search = new Promise<Person['inbox']>((resolve) => (endSearch = () => resolve(ana.inbox)));
  const delivery = me.delivery([], { inboxRelaysOf: () => search });
  const writer = { delivery, peers: [ana.pubkey], lifetimeSecs: 0 };
  const isSent = () => expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([ana.pubkey]))).toEqual([]);
  writeMessage(writer, 'oops');
  await isSent();
  const [row] = await queryDm17Conversation(me.pubkey, [ana.pubkey], {});
  await writeDeletion(writer, row!.rumorId, row!.kind);
  await isSent();

  endSearch();
  await expect.poll(() => isAwaitingInboxes(me.pubkey)).toBe(false);
  expect(arrivedFor(ana)).toHaveLength(1);
});

test('a clock that runs ahead does not discard a disappearing message whose reader has not got it', async () => {
  const [me, ana] = [new Person([open.url]), new Person([anas.url])];
  const unclear = me.delivery([], { inboxRelaysOf: async () => undefined });
  writeMessage({ delivery: unclear, peers: [ana.pubkey], lifetimeSecs: 3_600 }, 'hello');
  await expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([ana.pubkey]))).toEqual([]);
  await runExitResets();

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 });
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(watchAwaitedInboxes(me.delivery([ana]), NOBODY));
  // The test relay uses the same wrong clock and doesn't keep the message, so only the attempt is checked.
  await expect.poll(() => JSON.stringify(anas.received)).toContain(ana.pubkey);
});

test.each([
  ['asked again the next day', [1], false, true],
  ['asked at the next visit, even weeks later', [20], false, true],
  ['asked again on the day of that visit', [20, 20.5], false, true],
  ['not asked at each visit after that', [20, 21.5], false, false],
  ['not asked once the user has blocked the reader', [1], true, false],
])(
  'a relay that only the reader names and that failed to give their list is %s',
  async (_, visitDays, isBlocked, isAsked) => {
    const [me, ana] = [new Person([open.url]), new Person([anas.url])];
    const publish = (relay: TestRelay, kind: number, name: string) =>
      relay.add(
        signWithSecretKey(
          { kind, created_at: 1_000, content: '', tags: [[name, anas.url]] },
          ana.secretKey,
          ana.pubkey,
        ),
      );
    publish(open, 10_002, 'r');
    publish(anas, 10_050, 'relay');
    const writer = { peers: [ana.pubkey], lifetimeSecs: 0 };
    const isSent = () => expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([ana.pubkey]))).toEqual([]);
    anas.script({ closeRequests: 'error: restarting' });
    writeMessage({ ...writer, delivery: me.delivery([], { inboxRelaysOf: searchBy(me) }) }, 'hello');
    await isSent();
    const writtenMs = Date.now();
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const inboxRelaysOf = vi.fn<DmDelivery['inboxRelaysOf']>(searchBy(me));
    const delivery = me.delivery([], { inboxRelaysOf });
    let heard = 0;
    for (const day of visitDays) {
      await runExitResets();
      await closeConnections();
      if (day === visitDays.at(-1)) anas.script();
      vi.setSystemTime(writtenMs + day * 86_400_000);
      heard = anas.received.length;
      inboxRelaysOf.mockClear();
      const endVisit = watchAwaitedInboxes(delivery, new Set(isBlocked ? [ana.pubkey] : []));
      await expect.poll(() => inboxRelaysOf.mock.settledResults[0]?.type).toBe('fulfilled');
      await expect.poll(() => arrivedFor(ana)).toHaveLength(isAsked && day === visitDays.at(-1) ? 1 : 0);
      endVisit();
    }
    expect(anas.received.length > heard).toBe(isAsked);

    writeMessage({ ...writer, delivery }, 'are you there?');
    await isSent();
    onTestFinished(watchAwaitedInboxes(delivery, new Set()));
    await expect.poll(() => isAwaitingInboxes(me.pubkey)).toBe(false);
    expect(arrivedFor(ana)).toHaveLength(2);
  },
);

test('messages that waited for their reader’s list arrive in the order in which they were written', async () => {
  const [me, ana] = [new Person([open.url]), new Person([anas.url])];
  const writer = { delivery: me.delivery([], { inboxRelaysOf: async () => undefined }), peers: [ana.pubkey] };
  const texts = ['one', 'two', 'three', 'four', 'five'];
  for (const text of texts) {
    writeMessage({ ...writer, lifetimeSecs: 0 }, text);
    await expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([ana.pubkey]))).toEqual([]);
  }
  await runExitResets();
  const before = anas.received.length;
  onTestFinished(watchAwaitedInboxes(me.delivery([ana]), NOBODY));
  await expect.poll(() => isAwaitingInboxes(me.pubkey)).toBe(false);
  const wraps = anas.received.slice(before).flatMap(([type, wrap]) => (type === 'EVENT' ? [wrap as NostrEvent] : []));
  const opened = await Promise.all(wraps.map((wrap) => openGiftWrap(wrap, ana.signer, ana.pubkey)));
  expect(opened.map((result) => 'row' in result && result.row.content)).toEqual(texts);
});
