import 'fake-indexeddb/auto';
import { expect, onTestFinished, test } from 'vitest';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import { edition, pubkey, startAccountNetwork } from './account-device.fixture.ts';
import { hastenOwnLists, ownListsPool } from './own-lists.ts';

const COMMUNITIES = 33_302;
const INVITES = 13_303;

test('on a known device, ownListsPool delays queries until hastenOwnLists is called', async () => {
  const network = await startAccountNetwork();
  onTestFinished(() => network.close());
  const { eventStore, nostr, relays } = await network.openDevice();
  const invites = edition({ kind: INVITES });
  for (const relay of network.relays) relay.add(invites);
  await (await eventStore).event(edition({ kind: COMMUNITIES, tags: [['d', '0']] }));

  const pool = ownListsPool(nostr, pubkey);
  let isThere = false;
  const reading = queryRelaySet(pool, relays, [{ kinds: [INVITES], authors: [pubkey] }]).then(({ events }) => {
    isThere = true;
    return events;
  });
  await expect.poll(() => network.relays.every(({ socketCount }) => socketCount > 0)).toBe(true);
  expect(isThere).toBe(false);
  const startedMs = performance.now();
  hastenOwnLists(nostr, pubkey);
  expect(await reading).toEqual([invites]);
  expect(performance.now() - startedMs).toBeLessThan(2_000);
});
