import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { fetchPeerDmRelays } from '#src/accounts/lists/dm-relays/peer-dm-relays.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { startTestRelay, type RelayScript, type TestRelay } from '../../../test/network/relay.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { scanDm17Inbox } from '../inbox/scan-inbox.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { queryDm17Conversation } from '../store/conversation-rows.ts';
import { unsentDmsOf } from './dm-outbox.ts';
import { writeMessage } from './write-in-conversation.ts';

/** Ana's relay is on this port. It counts as a public one, as in a build for the local network. */
const ANAS_PORT = await vi.hoisted(async () => {
  const { createServer } = await import('node:net');
  const server = createServer().listen(0);
  const { port } = server.address() as { port: number };
  server.close();
  Object.assign(globalThis, { ENV: { LOCAL_HOSTS: `localhost:${port}` } });
  return port;
});

/** The sender's two relays, and the one on which Ana reads her messages. */
let ignorant: TestRelay;
let informed: TestRelay;
let anas: TestRelay;
beforeAll(async () => {
  [ignorant, informed, anas] = await Promise.all([
    startTestRelay(),
    startTestRelay(),
    startTestRelay({ port: ANAS_PORT }),
  ]);
});
afterEach(async () => {
  await runExitResets();
  await closeConnections();
  informed.script();
});
afterAll(() => Promise.all([ignorant, informed, anas].map((relay) => relay.close())));

test.each<[string, RelayScript]>([
  ['answers after 3 s', { delayMs: 3_000 }],
  ['is restarting', { closeRequests: 'error: restarting' }],
])(
  'a message reaches its recipient if the only relay with their relay list %s',
  { timeout: 30_000 },
  async (_, script) => {
    const own = [ignorant.url, informed.url];
    const [me, ana] = [new Person(own), new Person([anas.url])];
    const list = { kind: 10_050, created_at: 1_000, content: '', tags: [['relay', anas.url]] };
    informed.add(signWithSecretKey(list, ana.secretKey, ana.pubkey));
    informed.script(script);
    const pool = me.context().nostr;
    const inboxRelaysOf = (pubkey: string) =>
      fetchPeerDmRelays(pool, pubkey, own, undefined, { followPeerRelays: true });
    const peers = [ana.pubkey];
    writeMessage({ delivery: me.delivery([], { inboxRelaysOf }), peers, lifetimeSecs: 0 }, 'hello');
    const statuses = () => unsentDmsOf(me.pubkey, joinPeerKey(peers)).map(({ status }) => status);
    await expect.poll(statuses, { timeout: 5_000 }).toEqual(['pending']);
    if (script.closeRequests) informed.script({ closeRequests: undefined });
    await expect.poll(statuses, { timeout: 15_000 }).toEqual([]);
    await scanDm17Inbox(ana.context(), { full: true });
    expect(await queryDm17Conversation(ana.pubkey, [me.pubkey], {})).toHaveLength(1);
  },
);
