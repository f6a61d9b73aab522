import { expect, test } from 'vitest';
import { shareRowsById } from './share-rows.ts';

const rows = () => [
  { id: 'a', tags: [['p', 'x']], epoch: 1n },
  { id: 'b', tags: [] },
];

test('shareRowsById keeps the identity of unchanged rows', () => {
  const before = rows();
  expect(shareRowsById(before, rows())).toBe(before);
  const [a, b] = rows();
  const after = shareRowsById(before, [{ id: 'new', tags: [] }, { ...b, tags: [['edited', '1']] }, a]) as typeof before;
  expect(after[2]).toBe(before[0]);
  expect(after[1]).toEqual({ id: 'b', tags: [['edited', '1']] });
  expect(shareRowsById(undefined, before)).toBe(before);
});
