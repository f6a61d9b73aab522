import { expect, test } from 'vitest';
import { applyChange, changeBetween } from './changes.ts';

const many = Array.from({ length: 100 }, (_, index) => [`key ${index}`, { bytes: new Uint8Array([index]), at: 1n }]);
const map = new Map(many as [string, object][]);
const withEntry = (key: string, value: object) => new Map([...map, [key, value]]);

test.each([
  ['a new map entry', { map }, { map: withEntry('new', { at: 2n }) }],
  ['a changed map entry', { map }, { map: withEntry('key 50', { bytes: new Uint8Array([9]), at: 1n }) }],
  ['a removed map entry', { map }, { map: new Map([...map].slice(1)) }],
  ['a reordered list', [1, 2, 3], [3, 1, 2]],
  ['a changed set', new Set(['a', 'b']), new Set(['b', 'c'])],
  ['added and removed properties', { a: 1, list: [{ b: 1 }] }, { list: [{ b: 2 }], c: 'new' }],
  ['a value of another type', { part: new Map() }, { part: [] }],
  ['a first value', undefined, { map }],
])('changeBetween and applyChange transfer %s', (_, before, after) => {
  const change = structuredClone(changeBetween(before, after));
  expect(applyChange(structuredClone(before), change)).toEqual(after);
});

test('changeBetween contains only differences, and applyChange keeps the identity of equal values', () => {
  const before = { map, list: [{ name: 'a' }], name: 'Harbour' };
  expect(changeBetween(before, structuredClone(before))).toBeUndefined();
  const added = { at: 3n };
  const change = changeBetween(before, structuredClone({ ...before, map: withEntry('new', added) }));
  expect(change).toEqual({ members: { map: { at: 100, removed: 0, added: [['new', added]] } } });
  const after = applyChange(before, change) as typeof before;
  expect(after.list).toBe(before.list);
  expect(after.map.get('key 7')).toBe(map.get('key 7'));
});
