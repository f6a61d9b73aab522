import { expect, test, vi } from 'vitest';
import { BoundedMap } from './bounded-map.ts';
import { BoundedSet } from './bounded-set.ts';

test('BoundedMap drops the oldest entry first, unless it was renewed', () => {
  const dropped = vi.fn<(key: string, value: number) => void>();
  const map = new BoundedMap<string, number>(2, dropped);
  map.set('a', 1).set('b', 2).set('a', 3).set('c', 4);
  expect([...map]).toEqual([
    ['b', 2],
    ['c', 4],
  ]);
  map.renew('b', 5).set('d', 6);
  expect([...map.keys()]).toEqual(['b', 'd']);
  map.delete('d');
  expect(dropped.mock.calls).toEqual([
    ['a', 3],
    ['c', 4],
  ]);
});

test.each([undefined, null, false, 7])('recall computes the value %s only once', (answer) => {
  const compute = vi.fn<() => typeof answer>(() => answer);
  const map = new BoundedMap<string, typeof answer>(2);
  expect([map.recall('a', compute), map.recall('a', compute)]).toEqual([answer, answer]);
  expect(compute).toHaveBeenCalledOnce();
});

test('BoundedSet keeps the last values, and addNew reports whether a value is new', () => {
  const set = new BoundedSet(2, ['a', 'b', 'c']);
  expect([set.addNew('b'), set.addNew('d'), set.addNew('b')]).toEqual([false, true, true]);
  expect([...set]).toEqual(['d', 'b']);
});
