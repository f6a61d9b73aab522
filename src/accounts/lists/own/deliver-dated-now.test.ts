import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import { changeFollow } from '../follows/change-follow.ts';
import {
  type AccountNetwork,
  edition,
  newestOn,
  ownTags,
  REFUSES_FUTURE,
  startAccountNetwork,
  YEAR_MS,
} from './account-device.fixture.ts';

const [ana, bo] = ['a'.repeat(64), 'b'.repeat(64)];

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

test('relays that refuse future dates get the changes of a list that another app has dated a year ahead', async () => {
  const [lax, strict] = network.relays;
  lax.add(edition({ kind: 3, created_at: nowSeconds() + YEAR_MS / 1_000, tags: [['p', ana]] }));
  strict.script(REFUSES_FUTURE);
  const device = await network.openDevice();
  const followsOn = (relay: typeof lax) => ownTags(newestOn([relay], 3)).map(([, pubkey]) => pubkey);

  await changeFollow(device, { pubkey: bo, follows: true });
  expect([followsOn(lax), followsOn(strict)]).toEqual([
    [ana, bo],
    [ana, bo],
  ]);

  lax.script(REFUSES_FUTURE);
  await changeFollow(device, { pubkey: ana, follows: false });
  expect([followsOn(strict), await listOutbox()]).toEqual([[bo], []]);
});
