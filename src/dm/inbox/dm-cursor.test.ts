import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { dmCursorName } from '#src/core/names/kv-prefixes.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { mergeDmCursor, readDmCursor } from './dm-cursor.ts';

const self = 'a'.repeat(64) as Pubkey;
const relay = 'wss://one.example' as RelayUrl;
const answer = { relays: [relay], askedMs: 0, isStored: true };

test('mergeDmCursor keeps the newest and the oldest date that were read from a relay', async () => {
  for (const secs of [1_000, 900, 800])
    await mergeDmCursor(self, answer, { relayNewest: { [relay]: 5_000 - secs }, relayOldest: { [relay]: secs } });
  expect(await readDmCursor(self)).toMatchObject({ relayNewest: { [relay]: 4_200 }, relayOldest: { [relay]: 800 } });
  await mergeDmCursor(self, answer, { relayNewest: { [relay]: 4_300 }, relayOldest: { [relay]: 700 } });
  expect(await readDmCursor(self)).toMatchObject({ relayNewest: { [relay]: 4_300 }, relayOldest: { [relay]: 700 } });
});

test.each([
  ['from a version that left gaps', { relayNewest: { [relay]: 5_000 } }],
  ['without a valid newest date', { version: 3, relayNewest: { [relay]: Number.NaN } }],
])('readDmCursor discards a history %s', async (_, stored) => {
  await writeFolded(dmCursorName(self), { ...stored, relayOldest: { [relay]: 700 }, relayExhaustedAt: { [relay]: 1 } });
  const { relayExhaustedAt, relayOldest } = await readDmCursor(self);
  expect([relayOldest, relayExhaustedAt]).toEqual([{}, {}]);
});
