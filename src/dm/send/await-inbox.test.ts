import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { fetchPeerDmRelays } from '#src/accounts/lists/dm-relays/peer-dm-relays.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { scanDm17Inbox } from '../inbox/scan-inbox.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { queryDm17Conversation } from '../store/conversation-rows.ts';
import { watchAwaitedInboxes } from './await-inbox.ts';
import { unsentDmsOf } from './dm-outbox.ts';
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

test('a message does not wait for a relay that may have its recipient’s list, and reaches them on either side', async () => {
  const [me, ana, ben] = [new Person([open.url, silent.url]), new Person([anas.url]), new Person([open.url])];
  const list = { kind: 10_050, created_at: 1_000, content: '', tags: [['relay', anas.url]] };
  silent.add(signWithSecretKey(list, ana.secretKey, ana.pubkey));
  silent.script({ closeRequests: 'restricted: this relay only accepts events' });
  const pool = me.context().nostr;
  const inboxRelaysOf = (pubkey: string) =>
    fetchPeerDmRelays(pool, pubkey, me.inbox, undefined, { followPeerRelays: true });
  const delivery = me.delivery([], { inboxRelaysOf });
  const receivedBy = async (person: Person) => {
    await scanDm17Inbox(person.context(), { full: true });
    return (await queryDm17Conversation(person.pubkey, [me.pubkey], {})).length;
  };
  for (const { pubkey } of [ana, ben]) {
    writeMessage({ delivery, peers: [pubkey], lifetimeSecs: 0 }, 'hello');
    await expect.poll(() => unsentDmsOf(me.pubkey, joinPeerKey([pubkey])), { timeout: 5_000 }).toEqual([]);
  }
  expect(await Promise.all([ana, ben].map(receivedBy))).toEqual([0, 1]);

  // On the next visit, the relay answers.
  await runExitResets();
  silent.script();
  onTestFinished(watchAwaitedInboxes(delivery));
  await expect.poll(() => receivedBy(ana), { timeout: 5_000 }).toBe(1);
});
