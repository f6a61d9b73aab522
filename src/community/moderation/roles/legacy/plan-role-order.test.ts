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
  ['only the roles that move', { a: 1, b: 2, c: 3 }, 'acb', OWNER, { kind: 'moves', moves: { c: 2, b: 3 } }],
  ['nothing for an unchanged order', { a: 1, b: 2 }, 'ab', OWNER, { kind: 'nothing' }],
  [
    'moves into a tie that the ids sort correctly',
    { a: 2, c: 2, d: 3 },
    'adc',
    OWNER,
    { kind: 'moves', moves: { d: 2, c: 3 } },
  ],
  [
    '“impossible” for a tie that the ids would sort wrongly',
    { b: 2, c: 2, a: 3 },
    'bac',
    OWNER,
    { kind: 'impossible', role: 'b', position: 2, peers: ['a'], winner: 'a' },
  ],
  [
    '“impossible” for a swap of tied roles',
    { a: 2, b: 2 },
    'ba',
    OWNER,
    { kind: 'impossible', role: 'b', position: 2, peers: ['a'], winner: 'a' },
  ],
  [
    '“crossesRank” for a move across the actor’s own rank',
    { a: 1, w: 2, c: 3 },
    'cwa',
    WARDEN,
    { kind: 'crossesRank' },
  ],
])('planRoleOrder returns %s', (_, places, order, me, expected) => {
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
  ['gives each role its own position', { b: 2, c: 2, a: 3 }, 'bac', OWNER, { c: 4 }],
  ['keeps the positions of higher roles', { a: 1, w: 2, c: 5, d: 5 }, 'awdc', WARDEN, { c: 6 }],
  ['returns undefined if a higher role has moved', { a: 1, w: 2, c: 5 }, 'caw', WARDEN, undefined],
  ['returns undefined if no position is shared', { a: 1, b: 2 }, 'ab', OWNER, undefined],
])('planEvenPositions %s', (_, places, order, me, expected) => {
  const { actor, inOrder } = town(places, me);
  expect(placesOf(planEvenPositions(actor, inOrder(order)))).toEqual(expected);
});

test('sharedPositions returns each shared position once, the highest first', () => {
  expect(sharedPositions(town({ a: 9, b: 2, c: 9, d: 2, e: 2, f: 4 }).roles)).toEqual([2, 9]);
});
