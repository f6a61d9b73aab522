import { afterEach, expect, test, vi } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { keepPresence, keptPresence } from './kept-presence.ts';

const [harbour, quay] = ['a', 'b'].map((digit) => digit.repeat(64) as CommunityId) as [CommunityId, CommunityId];
const [me, ann] = ['c', 'd'].map((digit) => digit.repeat(64) as Pubkey) as [Pubkey, Pubkey];

afterEach(() => void vi.useRealTimers());

test.each<[string, CommunityId, Pubkey, number, boolean]>([
  ['a reload', harbour, me, 2_000, true],
  ['a long absence', harbour, me, 91_000, false],
  ['a change of account', harbour, ann, 0, false],
  ['a change of community', quay, me, 0, false],
])('who is there is known after %s or not', (_, community, account, laterMs, isKnown) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  keepPresence(harbour, me, new Map([[ann, 'away']]));
  vi.advanceTimersByTime(laterMs);
  expect(keptPresence(community, account)).toEqual(isKnown ? new Map([[ann, 'away']]) : undefined);
});
