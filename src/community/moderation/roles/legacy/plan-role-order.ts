// Plans the order of roles with integer positions. Several roles can share a position and are then sorted by id, so
// some orders aren't possible.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { bestRolePosition, canActAtPosition } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { applyRoleOrder, compactRolePositions } from '#src/community/protocol/roster/role-order.ts';
import type { Role, Roster } from '#src/community/protocol/types.ts';

export interface RoleActor {
  readonly roster: Roster;
  readonly me: Pubkey | undefined;
  readonly owner: Pubkey;
}

export const mayActAt = ({ me, owner, roster }: RoleActor, position: number): boolean =>
  me !== undefined && canActAtPosition(roster, me, owner, position, PERMISSIONS.MANAGE_ROLES);

export type RoleOrderPlan =
  | { readonly kind: 'nothing' }
  /** The roles with their new positions, in the order in which to publish them. */
  | { readonly kind: 'moves'; readonly moves: readonly Role[] }
  | { readonly kind: 'crossesRank' }
  | {
      readonly kind: 'impossible';
      /** The role that can't be placed as requested. */
      readonly role: Role;
      readonly position: number;
      /** The other roles with this position. */
      readonly peers: readonly Role[];
      /** The role that would still come before it. */
      readonly winner: Role;
    };

/** `roles`: the current order; `requested`: the desired one. */
export function planRoleOrder(actor: RoleActor, roles: readonly Role[], requested: readonly Role[]): RoleOrderPlan {
  const { landing, rendered } = applyRoleOrder(roles, requested);
  const wrong = landing.findIndex(({ roleId }, index) => rendered[index]?.roleId !== roleId);
  const role = landing[wrong];
  const winner = role && rendered[rendered.indexOf(role) - 1];
  if (role && winner) {
    const { position } = role;
    const peers = landing.filter((other) => other !== role && other.position === position);
    return { kind: 'impossible', role, position, peers, winner };
  }
  return planMoves(actor, roles, landing);
}

/** Gives each role its own position. `undefined` if the actor may not do that. */
export function planEvenPositions(actor: RoleActor, requested: readonly Role[]): readonly Role[] | undefined {
  const { me, owner, roster } = actor;
  if (!me) return undefined;
  const best = bestRolePosition(roster, me);
  if (me !== owner && best === undefined) return undefined;
  const next = compactRolePositions(requested, me === owner ? 1 : best! + 1);
  const plan = next && planMoves(actor, requested, next);
  return plan?.kind === 'moves' ? plan.moves : undefined;
}

function planMoves(actor: RoleActor, roles: readonly Role[], next: readonly Role[]): RoleOrderPlan {
  const before = new Map(roles.map(({ position, roleId }) => [roleId, position]));
  const moves = next.filter(({ position, roleId }) => before.get(roleId) !== position);
  if (moves.length === 0) return { kind: 'nothing' };
  const isAllowed = moves.every(
    ({ position, roleId }) => mayActAt(actor, position) && mayActAt(actor, before.get(roleId) ?? position),
  );
  return isAllowed ? { kind: 'moves', moves } : { kind: 'crossesRank' };
}

/** The positions shared by several roles, highest first. */
export function sharedPositions(roles: readonly Role[]): readonly number[] {
  const positions = roles.map(({ position }) => position);
  return [...new Set(positions.filter((position, index) => positions.indexOf(position) !== index))].toSorted(
    (a, b) => a - b,
  );
}
