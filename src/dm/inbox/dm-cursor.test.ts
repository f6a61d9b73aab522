import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { mergeDmCursor, readDmCursor } from './dm-cursor.ts';

test('what was read of a relay is kept through every later reading', async () => {
  const self = 'a'.repeat(64) as Pubkey;
  const relay = 'wss://one.example' as RelayUrl;
  for (const secs of [1_000, 900, 800])
    await mergeDmCursor(self, { relayNewest: { [relay]: 5_000 - secs }, relayOldest: { [relay]: secs } }, [relay]);
  expect(await readDmCursor(self)).toMatchObject({ relayNewest: { [relay]: 4_200 }, relayOldest: { [relay]: 800 } });
  await mergeDmCursor(self, { relayNewest: { [relay]: 4_300 }, relayOldest: { [relay]: 700 } }, [relay]);
  expect(await readDmCursor(self)).toMatchObject({ relayNewest: { [relay]: 4_300 }, relayOldest: { [relay]: 700 } });
});
