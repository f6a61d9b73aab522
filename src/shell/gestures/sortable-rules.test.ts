import { expect, test } from 'vitest';
import { moveArrayItem } from './sortable-rules.ts';

test('an item moves within its list only', () => {
  expect([moveArrayItem([1, 2, 3], 0, 2), moveArrayItem([1, 2], 0, -1)]).toEqual([
    [2, 3, 1],
    [1, 2],
  ]);
});
