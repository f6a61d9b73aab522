// Where roles stand that have whole numbers for positions. Several may share one, and then the id decides, so not every
// order can be had.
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
  /** The roles with their new positions, in the order in which they are written. */
  | { readonly kind: 'moves'; readonly moves: readonly Role[] }
  | { readonly kind: 'crossesRank' }
  | {
      readonly kind: 'impossible';
      /** What can't stand where it was put. */
      readonly role: Role;
      readonly position: number;
      /** The others at that position. */
      readonly peers: readonly Role[];
      /** The one behind which it would stand. */
      readonly winner: Role;
    };

/** `roles` as they stand, `requested` as somebody wants them. */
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

/** Numbers the roles so that each has a position of its own; nothing where the actor may not. */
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

/** The positions that two or more roles hold, the highest first. */
export function sharedPositions(roles: readonly Role[]): readonly number[] {
  const positions = roles.map(({ position }) => position);
  return [...new Set(positions.filter((position, index) => positions.indexOf(position) !== index))].toSorted(
    (a, b) => a - b,
  );
}
