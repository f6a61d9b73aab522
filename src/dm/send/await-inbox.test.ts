import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { fetchPeerDmRelays, knownPeerDmRelays } from '#src/accounts/lists/dm-relays/peer-dm-relays.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { scanDm17Inbox } from '../inbox/scan-inbox.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { queryDm17Conversation } from '../store/conversation-rows.ts';
import { isAwaitingInboxes, watchAwaitedInboxes } from './await-inbox.ts';
import { unsentDmsOf } from './dm-outbox.ts';
import type { DmDelivery } from './types.ts';
import { writeMessage } from './write-in-conversation.ts';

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
let silent: TestRelay;
let anas: TestRelay;
beforeAll(async () => {
  [open, silent, anas] = await Promise.all([startTestRelay(), startTestRelay(), startTestRelay({ port: ANAS_PORT })]);
});
afterEach(async () => {
  await runExitResets();
  await closeConnections();
});
afterAll(() => Promise.all([open, silent, anas].map((relay) => relay.close())));

test.each<[string, RelayScript]>([
  ['refuses reads', { closeRequests: 'restricted: this relay only accepts events' }],
  ['never answers', { silent: true }],
])(
  'a message does not wait for a relay that may have its reader’s list and %s, and arrives weeks later',
  { timeout: 20_000 },
  async (_, script) => {
    const [me, ana, ben] = [new Person([open.url, silent.url]), new Person([anas.url]), new Person([open.url])];
    const list = { kind: 10_050, created_at: 1_000, content: '', tags: [['relay', anas.url]] };
    silent.add(signWithSecretKey(list, ana.secretKey, ana.pubkey));
    silent.script(script);
    const pool = me.context().nostr;
    const inboxRelaysOf = vi.fn<DmDelivery['inboxRelaysOf']>((pubkey) =>
      fetchPeerDmRelays(pool, pubkey, me.inbox, undefined, { followPeerRelays: true }),
    );
    const delivery = me.delivery([], { inboxRelaysOf });
    const receivedBy = async (person: Person) => {
      await scanDm17Inbox(person.context(), { full: true });
      return (await queryDm17Conversation(person.pubkey, [me.pubkey], {})).length;
    };
    for (const { pubkey } of [ana, ben]) {
      writeMessage({ delivery, peers: [pubkey], lifetimeSecs: 0 }, 'hello');
      await expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([pubkey])), { timeout: 3_000 }).toEqual([]);
    }
    expect(await Promise.all([ana, ben].map(receivedBy))).toEqual([0, 1]);

    const visitAfter = async (days: number) => {
      await runExitResets();
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * 86_400_000 });
      onTestFinished(() => void vi.useRealTimers());
      return watchAwaitedInboxes(delivery);
    };
    inboxRelaysOf.mockClear();
    const endVisit = await visitAfter(20);
    await expect.poll(() => inboxRelaysOf.mock.settledResults[0]?.type, { timeout: 9_000 }).toBe('fulfilled');
    endVisit();

    silent.script();
    onTestFinished(await visitAfter(5));
    await expect.poll(() => receivedBy(ana), { timeout: 9_000 }).toBe(1);
    await expect.poll(() => isAwaitingInboxes(me.pubkey)).toBe(false);
  },
);

test('a message goes to the relays that its reader is known to use if the search for newer ones takes long', async () => {
  const [me, ana] = [new Person([open.url]), new Person([anas.url])];
  const list = { kind: 10_050, created_at: 1_000, content: '', tags: [['relay', anas.url]] };
  await (await getEventStore()).event(signWithSecretKey(list, ana.secretKey, ana.pubkey));
  const delivery = me.delivery([], { inboxRelaysOf: (reader) => sleep(2_000).then(() => knownPeerDmRelays(reader)) });
  writeMessage({ delivery, peers: [ana.pubkey], lifetimeSecs: 0 }, 'hello');
  await expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([ana.pubkey])), { timeout: 3_000 }).toEqual([]);
  const received = () => anas.events.filter(({ tags }) => tags.some(([, value]) => value === ana.pubkey));
  expect(received()).toHaveLength(1);

  await expect.poll(() => isAwaitingInboxes(me.pubkey), { timeout: 4_000 }).toBe(false);
  expect(received()).toHaveLength(1);
});
