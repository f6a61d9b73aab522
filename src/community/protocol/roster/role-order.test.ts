import { expect, test } from 'vitest';
import type { Role } from '../types.ts';
import { applyRoleOrder, compactRolePositions } from './role-order.ts';

const roles = (...places: [string, number][]): Role[] =>
  places.map(([roleId, position]) => ({
    roleId,
    name: roleId,
    position,
    permissions: 0n,
    scope: { kind: 'server' },
    color: 0,
  }));
const placesOf = (list: readonly Role[] | undefined) => list?.map(({ roleId, position }) => [roleId, position]);

test('applyRoleOrder gives reordered roles the positions of the list in ascending order', () => {
  const { landing, rendered } = applyRoleOrder(
    roles(['a', 2], ['b', 5], ['c', 5]),
    roles(['c', 5], ['a', 2], ['b', 5]),
  );
  expect(placesOf(landing)).toEqual([
    ['c', 2],
    ['a', 5],
    ['b', 5],
  ]);
  expect(placesOf(rendered)).toEqual([
    ['c', 2],
    ['a', 5],
    ['b', 5],
  ]);
});

test.each<[string, [string, number][], [string, number][] | undefined]>([
  [
    'renumbers the roles from the given position on',
    [
      ['a', 1],
      ['c', 9],
      ['b', 4],
    ],
    [
      ['a', 1],
      ['c', 4],
      ['b', 5],
    ],
  ],
  [
    'returns undefined if a role above the given position was moved',
    [
      ['c', 9],
      ['a', 1],
    ],
    undefined,
  ],
  [
    'returns undefined if the roles above the given position are out of order',
    [
      ['b', 2],
      ['a', 1],
      ['c', 9],
    ],
    undefined,
  ],
  ['returns undefined if no role follows the given position', [['a', 1]], undefined],
])('compactRolePositions %s', (_, places, compacted) => {
  expect(placesOf(compactRolePositions(roles(...places), 3))).toEqual(compacted);
});
