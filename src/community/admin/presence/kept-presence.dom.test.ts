import { afterEach, expect, test, vi } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { keepPresence, keptPresence } from './kept-presence.ts';

const [harbour, quay] = ['a', 'b'].map((digit) => digit.repeat(64) as CommunityId) as [CommunityId, CommunityId];
const [me, ann] = ['c', 'd'].map((digit) => digit.repeat(64) as Pubkey) as [Pubkey, Pubkey];

afterEach(() => void vi.useRealTimers());

test.each<[string, CommunityId, Pubkey, number, boolean]>([
  ['returns the states after a reload', harbour, me, 2_000, true],
  ['returns undefined after 91 seconds', harbour, me, 91_000, false],
  ['returns undefined for another account', harbour, ann, 0, false],
  ['returns undefined in another community', quay, me, 0, false],
])('keptPresence %s', (_, community, account, laterMs, isKnown) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  keepPresence(harbour, me, new Map([[ann, 'away']]));
  vi.advanceTimersByTime(laterMs);
  expect(keptPresence(community, account)).toEqual(isKnown ? new Map([[ann, 'away']]) : undefined);
});
