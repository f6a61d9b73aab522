import { expect, test } from 'vitest';
import { isValidRankKey, rankPositions } from './rank-key.ts';
import { rankKeyBetween, reassignRankKeys } from './reassign-rank-keys.ts';

test.each([
  ['the first key of a list', undefined, undefined, 'V'],
  ['before the first key', undefined, '1', '0V'],
  ['before a key that begins with the lowest character', undefined, '01', '00V'],
  ['between adjacent keys', '1', '2', '1V'],
  ['in a gap', '1', '5', '3'],
  ['next to a longer key', '1', '25', '2'],
  ['after a common prefix', 'A1', 'A9', 'A5'],
  ['between a key and its extension', 'A', 'A2', 'A1'],
  ['after the last key', 'A3', undefined, 'B'],
  ['after the highest character', 'z', undefined, 'z1'],
  ['after several of the highest characters', 'zz5', undefined, 'zz6'],
  ['undefined for equal keys', '1', '1', undefined],
  ['undefined for keys in the wrong order', '2', '1', undefined],
  ['undefined for an invalid first key', '10', undefined, undefined],
  ['undefined for an invalid second key', '1', '2!', undefined],
  ['undefined if the key would be too long', 'z'.repeat(32), undefined, undefined],
])('rankKeyBetween: %s', (_, prev, next, key) => {
  expect(rankKeyBetween(prev, next)).toBe(key);
});

test('rankKeyBetween returns valid keys in order, however often one gap is split', () => {
  for (const side of [0, 1]) {
    const gap = ['1', '2'];
    let splits = 0;
    for (let key = rankKeyBetween(...gap); key !== undefined; key = rankKeyBetween(...gap)) {
      expect([isValidRankKey(key), gap[0]! < key, key < gap[1]!]).toEqual([true, true, true]);
      gap[side] = key;
      splits += 1;
    }
    expect(splits).toBeGreaterThan(100);
  }
});

test.each([
  ['an item out of order', ['5', '3', '8'], [], { b: '7' }],
  ['a moved item, although its key would fit', ['5', '6', '8'], ['b'], { b: '7' }],
  ['items with an invalid or missing key', ['1', '!', undefined, '9'], [], { b: '5', c: '7' }],
  ['all items of a new list', [undefined, undefined], [], { a: 'V', b: 'W' }],
])('reassignRankKeys gives a new key to %s', (_, keys, moved, assigned) => {
  const items = keys.map((key, index) => ({ id: 'abcd'.charAt(index), key }));
  expect(Object.fromEntries(reassignRankKeys(items, moved))).toEqual(assigned);
});

test('rankPositions counts distinct keys from 1', () => {
  expect([...rankPositions(['b', 'B', 'b', '1'])]).toEqual([
    ['1', 1],
    ['B', 2],
    ['b', 3],
  ]);
});
