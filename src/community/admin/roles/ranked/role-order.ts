import { compareTexts } from '#src/core/compare-texts.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { findRole } from '#src/community/protocol/roster/member-permissions.ts';
import { rankPositions } from '#src/community/protocol/roster/rank-key.ts';
import { staffRolePositionFor } from '#src/community/protocol/roster/staff-tiers.ts';
import type { StaffTier } from '#src/community/protocol/roster/staff-tier-of.ts';
import type { ControlState, Hex64, Role, Roster } from '#src/community/protocol/types.ts';
import { refusal } from './refusals.ts';

export type RankedRole = Role & { readonly rank: string };

const isRanked = (role: Role): role is RankedRole => role.rank !== undefined;

/** Highest role first. */
export const rankedRolesInOrder = ({ roster }: Pick<ControlState, 'roster'>): readonly RankedRole[] =>
  roster.roles.filter(isRanked).toSorted((a, b) => compareTexts(a.rank, b.rank) || compareTexts(a.roleId, b.roleId));

/** All members who have the role. */
export const roleHolders = ({ roster }: Pick<ControlState, 'roster'>, roleId: Hex64): readonly Pubkey[] =>
  roster.grants.filter(({ roleIds }) => roleIds.includes(roleId)).map(({ member }) => member);

export function requireRole({ roster }: Pick<ControlState, 'roster'>, roleId: Hex64): Role {
  const role = findRole(roster, roleId);
  if (!role) throw refusal('noSuchRole');
  return role;
}

/** The index, among the ranked roles, for a staff role created by the actor. */
export function staffRoleIndex(state: ControlState, actor: Pubkey, tier: StaffTier): number {
  const position = staffRolePositionFor(state.roster, actor, state.ownerHex, tier);
  return rankedRolesInOrder(state).filter((role) => role.position < position).length;
}

/** The highest role that will stand below a staff role created by the actor. */
export const roleBelowNew = (state: ControlState, actor: Pubkey, tier: StaffTier): Role | undefined =>
  rankedRolesInOrder(state)[staffRoleIndex(state, actor, tier)];

/** The roster with these roles, and positions computed from their ranks. */
export function withRoles(roster: Roster, roles: readonly Role[]): Roster {
  const positions = rankPositions(roles.flatMap(({ rank }) => rank ?? []));
  return {
    ...roster,
    roles: roles.map((role) => ({ ...role, position: positions.get(role.rank ?? '') ?? role.position })),
  };
}
