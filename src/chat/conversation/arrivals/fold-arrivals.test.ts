import { expect, test } from 'vitest';
import { emptyLog, foldArrivals } from './fold-arrivals.ts';

const OPENED = 10_000;
const at = (secs: number) => ({ id: `${secs}`, pubkey: '', kind: 9, tags: [], content: '', created_at: OPENED + secs });

test.each([
  [
    'what was there before is history, also when it comes later',
    [
      [-500, -2],
      [-900, -500, -2, -1],
    ],
    [],
  ],
  ['each message is new once, also one that was overtaken', [[3], [1, 3], [1, 3, 9]], ['3', '1', '9']],
  ['what the page had let go of is not new when it comes back', [[3, 500], [500], [3, 500, 501]], ['3', '500', '501']],
  ['a clock that runs ahead makes no history of what others write', [[5_000], [2, 5_000]], ['5000', '2']],
])('%s', (_, lists, announced) => {
  const log = lists.reduce((known, list, step) => {
    const nowSecs = OPENED + Math.max(step, ...list.filter((secs) => secs < 1_000));
    return foldArrivals(known, list.map(at), nowSecs);
  }, emptyLog(OPENED));
  expect(log.waiting).toEqual(announced);
});
