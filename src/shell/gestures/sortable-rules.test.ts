import { expect, test } from 'vitest';
import { moveArrayItem } from './sortable-rules.ts';

test('moveArrayItem moves an item only within the bounds of the array', () => {
  expect([moveArrayItem([1, 2, 3], 0, 2), moveArrayItem([1, 2], 0, -1)]).toEqual([
    [2, 3, 1],
    [1, 2],
  ]);
});
