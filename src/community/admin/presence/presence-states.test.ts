import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { steadyMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import {
  beginPresenceRun,
  livePresenceStates,
  type PresenceRun,
  publishPresenceStates,
  subscribePresenceStates,
} from './presence-states.ts';

const community = 'c'.repeat(64) as CommunityId;
const me = 'a'.repeat(64) as Pubkey;

beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }));
afterEach(() => void vi.useRealTimers());

test('livePresenceStates is undefined until complete, in other communities and without signals', () => {
  const run: PresenceRun = { community, account: me, subscribedMs: steadyMs() };
  const end = beginPresenceRun(run);
  const onChange = vi.fn<() => void>();
  const release = subscribePresenceStates(onChange);
  const hereAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    publishPresenceStates(new Map([[me, 'online']]));
    return livePresenceStates(community, me)?.size;
  };
  run.acceptedMs = steadyMs();
  expect([hereAfter(0), hereAfter(30_000), hereAfter(5_000)]).toEqual([undefined, undefined, 1]);
  expect(onChange).toHaveBeenCalledTimes(2);
  expect(livePresenceStates('d'.repeat(64) as CommunityId, me)).toBeUndefined();
  expect(hereAfter(60_000)).toBeUndefined();
  release();
  end();
});
