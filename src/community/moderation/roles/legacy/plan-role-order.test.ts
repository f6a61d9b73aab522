import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import type { Role } from '#src/community/protocol/types.ts';
import { planEvenPositions, planRoleOrder, type RoleActor, sharedPositions } from './plan-role-order.ts';

const OWNER = 'owner' as Pubkey;
const WARDEN = 'warden' as Pubkey;

type Places = Readonly<Record<string, number>>;

/** The warden has the role "w". */
function town(places: Places, me: Pubkey = OWNER) {
  const roles = Object.entries(places)
    .map(([roleId, position]): Role => ({
      roleId,
      name: roleId,
      position,
      permissions: PERMISSIONS.MANAGE_ROLES,
      scope: { kind: 'server' },
      color: 0,
    }))
    .toSorted(compareRoles);
  const actor: RoleActor = { me, owner: OWNER, roster: { roles, grants: [{ member: WARDEN, roleIds: ['w'] }] } };
  const inOrder = (order: string) => order.split('').map((id) => roles.find(({ roleId }) => roleId === id)!);
  return { actor, roles, inOrder };
}
const placesOf = (roles: readonly Role[] | undefined) =>
  roles && Object.fromEntries(roles.map(({ position, roleId }) => [roleId, position]));

test.each<[string, Places, string, Pubkey, object]>([
  ['only what moves', { a: 1, b: 2, c: 3 }, 'acb', OWNER, { kind: 'moves', moves: { c: 2, b: 3 } }],
  ['an order that stands', { a: 1, b: 2 }, 'ab', OWNER, { kind: 'nothing' }],
  ['a tie that the id decides well', { a: 2, c: 2, d: 3 }, 'adc', OWNER, { kind: 'moves', moves: { d: 2, c: 3 } }],
  [
    'no place that a tie would take away',
    { b: 2, c: 2, a: 3 },
    'bac',
    OWNER,
    { kind: 'impossible', role: 'b', position: 2, peers: ['a'], winner: 'a' },
  ],
  [
    'no swap of peers',
    { a: 2, b: 2 },
    'ba',
    OWNER,
    { kind: 'impossible', role: 'b', position: 2, peers: ['a'], winner: 'a' },
  ],
  ['no move across one’s own rank', { a: 1, w: 2, c: 3 }, 'cwa', WARDEN, { kind: 'crossesRank' }],
])('a new order plans %s', (_, places, order, me, expected) => {
  const { actor, inOrder, roles } = town(places, me);
  const plan = planRoleOrder(actor, roles, inOrder(order));
  expect(
    plan.kind === 'moves'
      ? { ...plan, moves: placesOf(plan.moves) }
      : plan.kind === 'impossible'
        ? { ...plan, role: plan.role.name, winner: plan.winner.name, peers: plan.peers.map(({ name }) => name) }
        : plan,
  ).toEqual(expected);
});

test.each<[string, Places, string, Pubkey, Places | undefined]>([
  ['gives each role a place of its own', { b: 2, c: 2, a: 3 }, 'bac', OWNER, { c: 4 }],
  ['leaves those above alone', { a: 1, w: 2, c: 5, d: 5 }, 'awdc', WARDEN, { c: 6 }],
  ['refuses when one of those has been moved', { a: 1, w: 2, c: 5 }, 'caw', WARDEN, undefined],
  ['changes nothing that is even', { a: 1, b: 2 }, 'ab', OWNER, undefined],
])('evening out %s', (_, places, order, me, expected) => {
  const { actor, inOrder } = town(places, me);
  expect(placesOf(planEvenPositions(actor, inOrder(order)))).toEqual(expected);
});

test('positions that are shared are told once each, the highest first', () => {
  expect(sharedPositions(town({ a: 9, b: 2, c: 9, d: 2, e: 2, f: 4 }).roles)).toEqual([2, 9]);
});
