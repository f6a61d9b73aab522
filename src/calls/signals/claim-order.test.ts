import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { ClaimOrder } from './claim-order.ts';

const [ana, ben, thief] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('while signals are missed, nobody is the first to claim a connection, and earlier claims stay the first', () => {
  const order = new ClaimOrder();
  const claim = (author: Pubkey, identity: string) => {
    order.note({ author, identities: [identity] });
    vi.advanceTimersByTime(1_000);
  };
  claim(ana, 'one');
  order.loseOrder();
  claim(thief, 'one');
  claim(thief, 'two');
  order.loseOrder();
  claim(ben, 'two');
  vi.advanceTimersByTime(40_000);
  claim(ben, 'three');
  claim(thief, 'three');
  const claims = new Map([
    ['one', [thief, ana]],
    ['two', [thief, ben]],
    ['three', [thief, ben]],
  ]);
  expect([...order.firstOf(claims).values()]).toEqual([[ana], [thief, ben], [ben]]);
});
