import type { Pubkey } from '#src/core/contracts/ids.ts';
import { findRole, memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { positionOf } from '#src/community/protocol/roster/outranks.ts';
import {
  defaultStaffRoleTemplate,
  findDefaultStaffRole,
  isDefaultStaffRole,
} from '#src/community/protocol/roster/staff-tiers.ts';
import type { StaffTier } from '#src/community/protocol/roster/staff-tier-of.ts';
import type { ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { type CreatedRole, planCreateRole } from './plan-roles.ts';
import { idsOf, type RankedEdit, rankedActor, requireRankedRoster, requireServedHead } from './ranked-edit.ts';
import { refusal } from './refusals.ts';
import { staffRoleIndex, withRoles } from './role-order.ts';

const MAX_ROLES_OF_MEMBER = 64;

export const grantedRoleIds = ({ roster }: Pick<ControlState, 'roster'>, member: Pubkey): readonly Hex64[] =>
  roster.grants.find((grant) => grant.member === member)?.roleIds ?? [];

/**
 * Validates a change and returns the roles for the member's new grant. For communities with and without ranked roles.
 */
export function checkMemberRoles(edit: RankedEdit, member: Pubkey, roleIds: readonly Hex64[]): readonly Hex64[] {
  const { actor, state } = edit;
  const { roster } = state;
  const { supports } = rankedActor(state, actor);
  if (member === state.ownerHex) throw refusal('ownerStanding');
  requireServedHead(state, idsOf(edit).grant(member));
  if (actor === member || !supports(positionOf(roster, member))) throw refusal('memberAbove');

  const current = new Set(grantedRoleIds(state, member).map((roleId) => roleId.toLowerCase()));
  const wanted = new Set(roleIds.map((roleId) => roleId.toLowerCase()));
  for (const roleId of wanted) {
    if (current.has(roleId)) continue;
    const role = findRole(roster, roleId);
    if (!role) throw refusal('noSuchRole');
    if (!supports(role.position)) throw refusal('cantGrant', { role: role.name });
  }
  for (const roleId of current) {
    if (wanted.has(roleId)) continue;
    const role = findRole(roster, roleId);
    // Its edition may not have arrived yet, so its rank isn't known. Keep it.
    if (!role) wanted.add(roleId);
    else if (!supports(role.position)) throw refusal('cantRemove', { role: role.name });
  }
  if (wanted.size > MAX_ROLES_OF_MEMBER) throw refusal('tooManyMemberRoles', { max: MAX_ROLES_OF_MEMBER });
  return [...wanted];
}

export interface StaffTierPlan {
  /** The tier's role, if it has to be created. */
  readonly create?: CreatedRole;
  /** The state including that role. */
  readonly view: ControlState;
  readonly roleIds: readonly Hex64[];
}

/** Without a tier, the member is removed from the staff. */
export function planSetStaffTier(edit: RankedEdit, member: Pubkey, tier: StaffTier | undefined): StaffTierPlan {
  const { actor, state } = edit;
  const { roster } = state;
  requireRankedRoster(state);
  const existing = tier && findDefaultStaffRole(roster, tier);
  const create =
    tier && !existing
      ? planCreateRole(edit, defaultStaffRoleTemplate(tier), staffRoleIndex(state, actor, tier))
      : undefined;
  const view = create ? { ...state, roster: withRoles(roster, [...roster.roles, create.role]) } : state;
  const others = memberRoles(roster, member).filter((role) => !isDefaultStaffRole(role));
  const role = existing ?? create?.role;
  const roleIds = [...others, ...(role ? [role] : [])].map(({ roleId }) => roleId);
  return { ...(create && { create }), view, roleIds: checkMemberRoles({ ...edit, state: view }, member, roleIds) };
}
