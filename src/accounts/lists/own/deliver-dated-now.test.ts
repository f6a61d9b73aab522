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

test.each([
  ['a list', 0],
  ['a long list', 1_000],
])(
  'relays that refuse future dates get the changes of %s that another app has dated a year ahead',
  async (_, count) => {
    const [lax, strict] = network.relays;
    const others = Array.from({ length: count }, (__, person) => String(person).padStart(64, '0'));
    const tags = [...others, ana].map((person) => ['p', person]);
    lax.add(edition({ kind: 3, created_at: nowSeconds() + YEAR_MS / 1_000, tags }));
    strict.script(REFUSES_FUTURE);
    const device = await network.openDevice();
    const followsOn = (relay: typeof lax) => ownTags(newestOn([relay], 3)).map(([, pubkey]) => pubkey);

    await changeFollow(device, { pubkey: bo, follows: true });
    expect([followsOn(lax), followsOn(strict)]).toEqual([
      [...others, ana, bo],
      [...others, ana, bo],
    ]);

    lax.script(REFUSES_FUTURE);
    await changeFollow(device, { pubkey: ana, follows: false });
    expect([followsOn(strict), await listOutbox()]).toEqual([[...others, bo], []]);
  },
);
