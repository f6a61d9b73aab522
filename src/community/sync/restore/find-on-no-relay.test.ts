import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { idOf, keyOf } from '#src/community/protocol/editions/community.fixture.ts';
import { findOnNoRelay } from './find-on-no-relay.ts';
import type { OwedRumor, RestoreContext } from './types.ts';

const [alive, dead] = ['wss://alive.example', 'wss://dead.example'] as RelayUrl[];
const HOUR_MS = 3_600_000;
const streamKey = { pk: keyOf('a'), convKey: new Uint8Array(32) };
const lost = { rumorId: idOf('1'), streamKey, createdAt: 1 } as unknown as OwedRumor;
const standing = { ...lost, rumorId: idOf('2') } as unknown as OwedRumor;

beforeEach(() => vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => vi.useRealTimers());

async function check(silent: readonly (RelayUrl | undefined)[]): Promise<number | undefined> {
  const context = { community: { relays: [alive, dead] }, signal: new AbortController().signal };
  const missing = await findOnNoRelay(context as unknown as RestoreContext, [lost, standing], async (relay) => {
    if (silent.includes(relay)) throw new Error('silent');
    return new Set([`${streamKey.pk}:${standing.rumorId}`]);
  });
  vi.setSystemTime(Date.now() + 6 * HOUR_MS);
  return missing?.length;
}

test('a relay that is silent for a day while another one answers is ignored until it is back', async () => {
  const checks: (number | undefined)[] = [];
  for (let index = 0; index < 5; index++) checks.push(await check([dead]));
  expect(checks).toEqual([undefined, undefined, undefined, undefined, 1]);
  expect([await check([]), await check([dead])]).toEqual([1, undefined]);
  // A device without a network learns nothing about relays.
  for (let index = 0; index < 5; index++) await check([alive, dead]);
  expect(await check([alive])).toBe(undefined);
});
