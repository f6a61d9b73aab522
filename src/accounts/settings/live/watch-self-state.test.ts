import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AccountNetwork, edition, pubkey, startAccountNetwork } from '../../lists/own/account-device.fixture.ts';
import { type SelfStateWatch, watchSelfState } from './watch-self-state.ts';

const FOLLOWS = ['follow-list'];

let network: AccountNetwork;

beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

async function watch() {
  const { eventStore, nostr: pool, relays } = await network.openDevice();
  const [onList, onStale] = [vi.fn<SelfStateWatch['onList']>(), vi.fn<SelfStateWatch['onStale']>()];
  const release = watchSelfState({ pool, eventStore, pubkey, relays, onStale, onList, onRelayList: () => {} });
  return { eventStore, onList, onStale, release };
}

test('a list that another tab has stored first is reported as stale exactly once', async () => {
  for (const relay of network.relays) relay.add(edition({ kind: 10_000 }));
  const { eventStore, onList, onStale, release } = await watch();
  await vi.waitFor(() => expect(onList).toHaveBeenCalledTimes(2));

  const list = edition({ kind: 3, created_at: 2_000 });
  await (await eventStore).event(list);
  for (const relay of network.relays) relay.add(list);
  await vi.waitFor(() => expect(onList).toHaveBeenCalledTimes(4));
  release();
  expect(onStale.mock.calls.filter(([key]) => key[0] === FOLLOWS[0])).toHaveLength(1);
});

test('a list received just before the watch is released is still reported as stale', async () => {
  const { onList, onStale, release } = await watch();
  network.relays[0].add(edition({ kind: 3 }));
  await vi.waitFor(() => expect(onList).toHaveBeenCalled(), { interval: 1 });
  release();
  await vi.waitFor(() => expect(onStale).toHaveBeenCalledExactlyOnceWith(FOLLOWS));
});
