import { expect, test } from 'vitest';
import { describeFilters, reqSignature } from './describe-filters.ts';
import { coalescingKey } from './coalescing-key.ts';

test('describeFilters summarises the fields of each filter', () => {
  const filters = [
    { kinds: [1, 7], '#e': ['a', 'b'], limit: 20 },
    { ids: ['a'], authors: [], since: 0, until: 5, search: '' },
    { kinds: [], limit: 0 },
    {},
  ];
  expect(describeFilters(filters)).toBe(
    'kinds[1,7] #e×2 limit20  |  ids×1 authors×0 until5 search=  |  kinds[] limit0  |  {}',
  );
});

test('equal requests have equal keys, and only coalescingKey ignores the order of kinds', () => {
  const [relays, filters] = [['b', 'a'], [{ kinds: [9, 10], limit: 1 }]];
  expect(reqSignature(relays, filters)).toBe(reqSignature(['a', 'b'], [{ limit: 1, kinds: [9, 10] }]));
  expect(reqSignature(relays, filters)).not.toBe(reqSignature(relays, [{ kinds: [10, 9], limit: 1 }]));
  expect(coalescingKey(relays, filters)).toBe(coalescingKey(['a', 'b'], [{ limit: 1, kinds: [10, 9] }]));
  expect(coalescingKey(relays, [{ kinds: [1] }, {}])).not.toBe(coalescingKey(relays, [{}, { kinds: [1] }]));
});
