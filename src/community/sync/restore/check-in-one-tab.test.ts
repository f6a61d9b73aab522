import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { deviceMs } from '#src/core/clock.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { RequestOptions } from '#src/core/contracts/relay.ts';
import { patientRelay } from '#src/core/relay/patient-relay.ts';
import { checkInOneTab } from './check-in-one-tab.ts';
import { CommunityRestorer, startRestoring } from './start-restoring.ts';

type Surroundings = ReturnType<Parameters<typeof startRestoring>[1]>;

const MINUTE_MS = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('checkInOneTab checks once a day even if no visit lasts a minute, and at the next one if there is more to do', async () => {
  const visits: number[] = [];
  for (let visit = 0; visit < 60; visit++) {
    const end = checkInOneTab('briefly', async () => {
      visits.push(visit);
      return deviceMs() + (visits.length === 1 ? 1 : 20) * MINUTE_MS;
    });
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    end();
    await vi.advanceTimersByTimeAsync(59 * MINUTE_MS);
  }
  expect(visits).toEqual([25, 26, 51]);
});

test('an account that is used for a minute a day restores what it has written, although another is used more', async () => {
  const [often, rarely] = ['1', '2'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey];
  const checked = new Set<Pubkey>();
  const run = vi.spyOn(CommunityRestorer.prototype, 'run').mockImplementation(async ({ me }) => {
    checked.add(me);
    return deviceMs() + 20 * MINUTE_MS;
  });
  onTestFinished(() => run.mockRestore());
  for (let hour = 0; hour < 72; hour++) {
    const me = hour % 24 === 12 ? rarely : often;
    setActivePubkey(me);
    const end = startRestoring('c'.repeat(64) as CommunityId, () => ({ me }) as Surroundings);
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    end();
    await vi.advanceTimersByTimeAsync(59 * MINUTE_MS);
  }
  expect(checked).toEqual(new Set([often, rarely]));
});

test('an overdue check sends only a few requests before other background requests, because relays limit their rate', async () => {
  const turns: RequestOptions['turn'][] = [];
  const relay = { query: async (_: unknown, options?: RequestOptions) => void turns.push(options?.turn) };
  const run = vi.spyOn(CommunityRestorer.prototype, 'run').mockImplementation(async ({ pool }) => {
    for (let request = 0; request < 5; request++) await patientRelay(pool.relay('wss://one.example')).query([]);
    return deviceMs() + 20 * MINUTE_MS;
  });
  onTestFinished(() => run.mockRestore());
  for (let day = 0; day < 2; day++) {
    const end = startRestoring('d'.repeat(64) as CommunityId, () => ({ pool: { relay: () => relay } }) as never);
    await vi.advanceTimersByTimeAsync(MINUTE_MS / 2);
    end();
    await vi.advanceTimersByTimeAsync(25 * 60 * MINUTE_MS);
  }
  expect(turns).toEqual(['bulk', 'bulk', 'bulk', 'bulk', 'later']);
});

test('checkInOneTab repeats the check in one tab, also after a failure, until the other takes over', async () => {
  const checks = { first: 0, second: 0 };
  const end = checkInOneTab('here', async () => {
    checks.first++;
    throw new Error('no relay answers');
  });
  const endSecond = checkInOneTab('here', async () => {
    checks.second++;
    return deviceMs() + 60 * MINUTE_MS;
  });
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  expect(checks.first).toBeGreaterThan(2);
  expect(checks.second).toBe(0);

  const { first } = checks;
  end();
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
  expect(checks).toEqual({ first, second: 1 });
  endSecond();
});
