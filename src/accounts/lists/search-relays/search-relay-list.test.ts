import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  edition,
  memoryCache,
  newestOn,
  ownTags,
  seal,
  startAccountNetwork,
  unseal,
  type AccountNetwork,
} from '../own/account-device.fixture.ts';
import { publishSearchRelayList } from './publish-search-relay-list.ts';
import { loadSearchRelayList, type SearchRelayListData } from './search-relay-list.ts';

const kind = 10_007;
const [one, two, three] = ['wss://one.example', 'wss://two.example', 'wss://three.example'] as const;
const relay = (url: string) => ['relay', url];

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

test.each([
  [
    'adds a new relay to the private ones if there are no public ones',
    [],
    [relay(one)],
    [one, two],
    [],
    [relay(one), relay(two)],
  ],
  [
    'keeps public relays public and private relays private',
    [relay(one)],
    [relay(two)],
    [three, two, one],
    [relay(three), relay(one)],
    [relay(two)],
  ],
  ['keeps private tags that are not relays', [], [['x', '1'], relay(one)], [], [], [['x', '1']]],
  ['removes the private part with its last relay', [], [relay(one)], [], [], undefined],
])('publishSearchRelayList %s', async (_, publicTags, privateTags, wanted, publicNext, privateNext) => {
  const event = edition({ kind, tags: publicTags, content: await seal(privateTags) });
  for (const each of network.relays) each.add(event);
  await publishSearchRelayList(await network.openDevice(), memoryCache(), wanted);
  const list = newestOn(network.relays, kind);
  expect([ownTags(list), await unseal(list)]).toEqual([publicNext, privateNext]);
});

test('a private part that is no list is not overwritten, and the last readable list stays cached', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const cache = memoryCache<SearchRelayListData>();
  const device = await network.openDevice();
  await publishSearchRelayList(device, cache, [one]);
  const strange = edition({ kind, created_at: 5_000_000_000, content: await seal({ relay: one }) });
  for (const each of network.relays) each.add(strange);
  await vi.waitFor(async () => expect(await loadSearchRelayList(device, cache.get())).toBe(cache.get()));
  await expect(publishSearchRelayList(device, cache, [two])).rejects.toThrow('could not be decrypted');
  expect(newestOn(network.relays, kind)).toEqual(strange);
});
