import { expect, test } from 'vitest';
import { QueryKeyDebouncer } from './query-key-debouncer.ts';

/** When each key is returned, given the times at which they were added. */
function firings(added: readonly (readonly [atMs: number, key: string])[]): [number, string[]][] {
  const keys = new QueryKeyDebouncer<readonly [string]>(60, 15_000);
  const waiting = [...added];
  const fired: [number, string[]][] = [];
  let timer: number | undefined;
  for (let nowMs = 0; nowMs < 60_000; nowMs += 10) {
    if (nowMs === timer) {
      timer = undefined;
      fired.push([nowMs, keys.takeDue(nowMs).flat()]);
    }
    for (; waiting[0]?.[0] === nowMs; waiting.shift()) keys.add([waiting[0][1]]);
    const delay = keys.nextDelay(nowMs);
    if (delay !== undefined && nowMs + delay < (timer ?? Infinity)) timer = nowMs + delay;
  }
  return fired;
}

test.each<[string, [number, string][], [number, string[]][]]>([
  [
    'a repeated key once after 60 ms and once after the gap',
    [
      [0, 'a'],
      [10, 'a'],
      [5_000, 'a'],
    ],
    [
      [60, ['a']],
      [15_060, ['a']],
    ],
  ],
  [
    'a key added shortly after the first together with it',
    [
      [0, 'a'],
      [30, 'b'],
    ],
    [[60, ['a', 'b']]],
  ],
  [
    'another key without waiting for the gap of the first',
    [
      [0, 'a'],
      [100, 'a'],
      [200, 'b'],
    ],
    [
      [60, ['a']],
      [260, ['b']],
      [15_060, ['a']],
    ],
  ],
])('QueryKeyDebouncer returns %s', (_, added, expected) => expect(firings(added)).toEqual(expected));
