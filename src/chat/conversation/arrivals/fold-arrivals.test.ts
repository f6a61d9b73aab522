import { expect, test } from 'vitest';
import { emptyLog, foldArrivals } from './fold-arrivals.ts';

const OPENED = 10_000;
const at = (secs: number) => ({ id: `${secs}`, pubkey: '', kind: 9, tags: [], content: '', created_at: OPENED + secs });

test.each([
  [
    'messages from before the visit are not announced, even if they load later',
    [
      [-500, -2],
      [-900, -500, -2, -1],
    ],
    [],
  ],
  ['each message is announced once, even if a newer one arrived first', [[3], [1, 3], [1, 3, 9]], ['3', '1', '9']],
  [
    'a message that was unloaded and loads again is not announced again',
    [[3, 500], [500], [3, 500, 501]],
    ['3', '500', '501'],
  ],
  ['a message dated in the future does not keep later ones from being announced', [[5_000], [2, 5_000]], ['5000', '2']],
])('foldArrivals: %s', (_, lists, announced) => {
  const log = lists.reduce((known, list, step) => {
    const nowSecs = OPENED + Math.max(step, ...list.filter((secs) => secs < 1_000));
    return foldArrivals(known, list.map(at), nowSecs);
  }, emptyLog(OPENED));
  expect(log.waiting).toEqual(announced);
});
