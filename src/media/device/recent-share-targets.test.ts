import 'fake-indexeddb/auto';
import { afterEach, expect, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { recentShareTargets, recordShareSent, shareTargetsReady } from './recent-share-targets.ts';

const [ADA, BEN] = ['a', 'b'].map((digit) => digit.repeat(64) as Pubkey) as [Pubkey, Pubkey];
const COMMUNITY = 'c'.repeat(64);

afterEach(() => vi.useRealTimers());

test('recentShareTargets lists each conversation once, newest first, and drops the oldest', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const send = async (self: Pubkey, route: string, label?: string) => {
    vi.setSystemTime(Date.now() + 1000);
    recordShareSent(self, route, { label });
    await shareTargetsReady();
  };
  await send(BEN, '/elsewhere');
  for (let at = 0; at < 33; at++) await send(ADA, `/place/${at}`);
  const channel = `/c/${COMMUNITY}/${'d'.repeat(64)}`;
  await send(ADA, channel, 'roof');
  await send(ADA, `${channel}/m/${'e'.repeat(64)}`, 'the roof');
  resetKvPrefixMaps();
  await shareTargetsReady();
  const targets = recentShareTargets(ADA);
  expect(targets[0]).toMatchObject({ route: channel, entry: { label: 'the roof' } });
  expect(targets.map(({ route }) => route).slice(1)).toEqual(
    Array.from({ length: 30 }, (_, at) => `/place/${32 - at}`),
  );
  expect(recentShareTargets(BEN)).toHaveLength(1);
});
