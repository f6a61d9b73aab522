import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { changeFollow } from '#src/accounts/lists/follows/change-follow.ts';
import {
  type AccountNetwork,
  pubkey,
  startAccountNetwork,
  user,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { missedRelaysReady, noteAskedMissedRelay } from '#src/accounts/lists/own/missed-relays.ts';
import { writeSettingsDoc } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { ensureSettingsRoot } from '#src/accounts/settings/keys/ensure-settings-root.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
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

test('a relay that missed changes of lists and settings gets them when it answers again, unless it was removed', async () => {
  const device = await network.openDevice();
  await missedRelaysReady();
  const store = await device.eventStore;
  const relays = device.relays as readonly RelayUrl[];
  const bare = { pool: device.nostr, store, user, relays, queryClient: new QueryClient(), settings: settingsOf({}) };
  const keys = await ensureSettingsRoot(bare as never, true, async () => {});
  const access = { ...bare, keys } as SetupAccess;
  const [lacking, other] = network.relays;
  const due = () => relaysToComplete(pubkey, relays);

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
