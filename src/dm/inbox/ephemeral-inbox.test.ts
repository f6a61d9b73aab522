import 'fake-indexeddb/auto';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { ephemeralWrap, sealRumor } from '../protocol/gift-wrap.ts';
import { openEphemeralWrap, subscribeEphemeralInbox } from './ephemeral-inbox.ts';

let relays: TestRelay[];
beforeAll(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
});
afterEach(async () => {
  await runExitResets();
  await closeConnections();
});
afterAll(() => Promise.all(relays.map((relay) => relay.close())));

const [me, ana] = [new Person(), new Person()];
const signal = async (content: string) =>
  ephemeralWrap(await sealRumor(ana.rumor([me], { kind: 23_311, content }), me.pubkey, ana.signer), me.pubkey);
const requestsOn = (relay: TestRelay | undefined) => relay?.received.filter(([type]) => type === 'REQ').length;

test('each subscriber gets a signal once, and a request that the relay closes is sent again', async () => {
  const { nostr } = me.context();
  const heard = vi.fn<(wrap: NostrEvent) => void>();
  const both = relays.flatMap(({ url }) => [
    subscribeEphemeralInbox(nostr, url, me.pubkey, heard),
    subscribeEphemeralInbox(nostr, url, me.pubkey, heard),
  ]);
  await expect.poll(() => relays.map(requestsOn)).toEqual([1, 1]);
  const typing = await signal('typing');
  for (const relay of relays) relay.add(typing);
  await expect.poll(() => heard.mock.calls.length).toBe(2);
  const decrypt = vi.spyOn(me.signer.nip44!, 'decrypt');
  const rows = await Promise.all([1, 2].map(() => openEphemeralWrap(typing, me.signer, me.pubkey)));
  expect(rows).toMatchObject([{ content: 'typing', author: ana.pubkey }, rows[0]]);
  expect(decrypt).toHaveBeenCalledTimes(2); // the wrap and the seal

  relays[0]?.sendRaw(JSON.stringify(['CLOSED', '1', 'error: restarting']));
  await expect.poll(() => requestsOn(relays[0])).toBe(2);
  relays[0]?.add(await signal('back'));
  await expect.poll(() => heard.mock.calls.length).toBe(4);

  // A listener that returns soon reuses the open request.
  for (const release of both) release();
  subscribeEphemeralInbox(nostr, relays[0]!.url, me.pubkey, heard);
  relays[0]?.add(await signal('again'));
  await expect.poll(() => heard.mock.calls.length).toBe(5);
  expect(requestsOn(relays[0])).toBe(2);
});
