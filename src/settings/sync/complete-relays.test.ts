import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { changeFollow } from '#src/accounts/lists/follows/change-follow.ts';
import { readLongFollowList } from '#src/accounts/lists/follows/long-follow-list.ts';
import {
  type AccountNetwork,
  edition,
  loseRelay,
  newestOn,
  ownTags,
  pubkey,
  startAccountNetwork,
  user,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { missedRelaysReady, noteAskedMissedRelay } from '#src/accounts/lists/own/missed-relays.ts';
import type { ListAccess } from '#src/accounts/lists/own/read-list.ts';
import { writeSettingsDoc } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { ensureSettingsRoot } from '#src/accounts/settings/keys/ensure-settings-root.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { noteRelayOpened } from '#src/core/relay/relay-cooldown.ts';
import type { TestRelay } from '../../../test/network/relay.ts';
import { completeRelays, relaysToComplete } from './complete-relays.ts';
import type { SetupAccess } from './copy-setup.ts';

const HOUR_MS = 3_600_000;

let network: AccountNetwork;
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  network = await startAccountNetwork();
});
afterEach(async () => {
  vi.useRealTimers();
  await network.close();
  vi.restoreAllMocks();
});

const editionsOn = ({ events }: TestRelay) => events.map(({ id }) => id).toSorted();

async function openSetup(device: ListAccess): Promise<SetupAccess> {
  await missedRelaysReady();
  const store = await device.eventStore;
  const relays = device.relays as readonly RelayUrl[];
  const bare = { pool: device.nostr, store, user, relays, queryClient: new QueryClient(), settings: settingsOf({}) };
  const keys = await ensureSettingsRoot(bare as never, true, async () => {});
  return { ...bare, keys } as SetupAccess;
}

test('a relay that missed changes of lists and settings gets them when it answers again, unless it was removed', async () => {
  const device = await network.openDevice();
  const access = await openSetup(device);
  const [lacking, other] = network.relays;
  const due = () => relaysToComplete(pubkey, access.relays);

  lacking.script({ silent: true });
  await changeFollow(device, { pubkey: 'a'.repeat(64) as Pubkey, follows: true });
  await writeSettingsDoc(access, 'rail', () => ({}));
  expect(editionsOn(lacking)).not.toEqual(editionsOn(other));
  expect(due()).toEqual([lacking.url]);
  expect(relaysToComplete(pubkey, [other.url])).toEqual([]);

  // While it doesn't answer, it is asked ever less often.
  vi.useFakeTimers({ toFake: ['Date'] });
  const waits: number[] = [];
  for (let attempt = 0; attempt < 8; attempt++) {
    noteAskedMissedRelay(pubkey, lacking.url, false);
    const askedMs = Date.now();
    while (due().length === 0) vi.setSystemTime(Date.now() + HOUR_MS / 60);
    waits.push((Date.now() - askedMs) / HOUR_MS);
  }
  expect(waits[0]).toBeLessThan(0.1);
  expect(waits.at(-1)).toBe(4);

  lacking.script();
  await completeRelays(access, due());
  expect(editionsOn(lacking)).toEqual(editionsOn(other));
  expect(due()).toEqual([]);
});

test('a follow list that was shortened while its only relay for long lists was down is sent to it afterwards', async () => {
  const device = await network.openDevice();
  const access = await openSetup(device);
  const [roomy, small] = network.relays;
  small.script({ refuseEvents: ({ tags }) => (tags.length > 850 ? 'invalid: event too large' : undefined) });
  roomy.script({ down: true });
  loseRelay(roomy);
  const people = Array.from({ length: 1_500 }, (_, person) => String(person).padStart(64, '0'));
  await access.store.event(edition({ kind: 3, tags: people.map((person) => ['p', person]) }));
  await changeFollow(device, { pubkey: people[0]!, follows: false });
  const sign = vi.spyOn(user.signer, 'signEvent');
  await expect(completeRelays(access, relaysToComplete(pubkey, access.relays))).rejects.toThrow('add a relay');
  expect(await readLongFollowList(pubkey)).toBeDefined();

  roomy.script();
  noteRelayOpened(roomy.url);
  await completeRelays(access, relaysToComplete(pubkey, access.relays));
  expect(ownTags(newestOn([roomy], 3)).map(([, person]) => person)).toEqual(people.slice(1));
  expect(sign).not.toHaveBeenCalled();
  expect(await readLongFollowList(pubkey)).toBeUndefined();
});
