import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Hex64, Role, Roster } from '../types.ts';
import { memberRoles, permissionsAbovePosition } from './member-permissions.ts';
import { bestRolePosition, canActAtPosition, canActOnMember, positionOf } from './outranks.ts';
import { PERMISSION_CATALOG } from './permission-catalog.ts';
import { PERMISSIONS, STAFF_PERMISSIONS, holdsAll } from './permissions.ts';
import { MAX_ROLES, emptyRoster } from './role-index.ts';
import { compareRoles } from './role-order.ts';
import type { StaffTier } from './staff-tier-of.ts';

/** Server-wide roles with these names are the ones that the staff menu assigns. */
export const DEFAULT_STAFF_ROLE_NAMES: Readonly<Record<StaffTier, string>> = { admin: 'Admin', moderator: 'Moderator' };

const P = PERMISSIONS;
const LEGACY_POSITIONS: Readonly<Record<StaffTier, number>> = { admin: 1, moderator: 2 };
const MODERATOR_PERMISSIONS = P.KICK | P.BAN | P.MANAGE_MESSAGES | P.MENTION_EVERYONE;

export const defaultAdminRole = (roleId: Hex64): Role => legacyStaffRole(roleId, 'admin', STAFF_PERMISSIONS);
export const defaultModeratorRole = (roleId: Hex64): Role =>
  legacyStaffRole(roleId, 'moderator', MODERATOR_PERMISSIONS);

function legacyStaffRole(roleId: Hex64, tier: StaffTier, permissions: bigint): Role {
  const name = DEFAULT_STAFF_ROLE_NAMES[tier];
  return { roleId, name, position: LEGACY_POSITIONS[tier], permissions, scope: { kind: 'server' }, color: 0 };
}

export interface RoleTemplate {
  readonly name: string;
  readonly permissions: bigint;
  readonly color: number;
  readonly display: boolean;
  readonly mentionable: boolean;
}

/** The initial values of a ranked staff role. */
export function defaultStaffRoleTemplate(tier: StaffTier): RoleTemplate {
  const permissions =
    tier === 'admin'
      ? PERMISSION_CATALOG.reduce((bits, { bit }) => bits | bit, 0n)
      : MODERATOR_PERMISSIONS | P.MUTE_MEMBERS | P.DEAFEN_MEMBERS | P.MOVE_MEMBERS | P.MODERATE_MEMBERS;
  return { name: DEFAULT_STAFF_ROLE_NAMES[tier], permissions, color: 0, display: true, mentionable: false };
}

export const isDefaultStaffRole = (role: Role): boolean => tierOfRole(role) !== undefined;

function tierOfRole({ scope, name }: Role): StaffTier | undefined {
  if (scope.kind !== 'server') return undefined;
  if (name === DEFAULT_STAFF_ROLE_NAMES.admin) return 'admin';
  return name === DEFAULT_STAFF_ROLE_NAMES.moderator ? 'moderator' : undefined;
}

export const findDefaultStaffRole = (roster: Roster, tier: StaffTier): Role | undefined =>
  roster.roles.filter((role) => tierOfRole(role) === tier).toSorted(compareRoles)[0];

/** The tier according to the names of the member's roles. */
export function staffTierByGrant(roster: Roster, member: Pubkey): StaffTier | undefined {
  const tiers = memberRoles(roster, member).flatMap((role) => tierOfRole(role) ?? []);
  return tiers.includes('admin') ? 'admin' : tiers[0];
}

/** A new role is placed below its creator and all existing roles. Members without a role can't create any. */
export function newRolePositionFor(roster: Roster = emptyRoster, actor: Pubkey, owner: Pubkey): number | undefined {
  const actorPosition = actor === owner ? 0 : bestRolePosition(roster, actor);
  return actorPosition === undefined
    ? undefined
    : Math.max(actorPosition, ...roster.roles.map((role) => role.position)) + 1;
}

/**
 * The position of a staff role that the actor creates: directly below the actor, and for moderators also below admins.
 */
export function staffRolePositionFor(roster: Roster, actor: Pubkey, owner: Pubkey, tier: StaffTier): number {
  const actorPosition = actor === owner ? 0 : positionOf(roster, actor);
  const admin = tier === 'moderator' ? (findDefaultStaffRole(roster, 'admin')?.position ?? 0) : 0;
  return Math.max(actorPosition, admin) + 1;
}

/** The tiers that the actor may assign to the target. `null` removes the target from the staff. */
export function assignableStaffTiers(
  roster: Roster,
  actor: Pubkey,
  owner: Pubkey,
  target: Pubkey,
): readonly (StaffTier | null)[] {
  const mayAssign =
    roster.everyone === undefined
      ? legacyTierTest(roster, actor, owner, target)
      : rankedTierTest(roster, actor, owner, target);
  if (!mayAssign) return [];
  const current = staffTierByGrant(roster, target);
  const offered = (['admin', 'moderator'] as const).filter((tier) => tier !== current && mayAssign(tier));
  return current ? [...offered, null] : offered;
}

type TierTest = (tier: StaffTier) => boolean;

function legacyTierTest(roster: Roster, actor: Pubkey, owner: Pubkey, target: Pubkey): TierTest | undefined {
  if (!canActOnMember(roster, actor, owner, target, P.MANAGE_ROLES)) return undefined;
  return (tier) => canActAtPosition(roster, actor, owner, LEGACY_POSITIONS[tier], P.MANAGE_ROLES);
}

function rankedTierTest(roster: Roster, actor: Pubkey, owner: Pubkey, target: Pubkey): TierTest | undefined {
  const mayGiveAt = (position: number, bits = 0n) =>
    actor === owner || holdsAll(permissionsAbovePosition(roster, actor, position), P.MANAGE_ROLES | bits);
  if (target === owner || target === actor || !mayGiveAt(positionOf(roster, target))) return undefined;
  return (tier) => {
    const role = findDefaultStaffRole(roster, tier);
    if (role) return mayGiveAt(role.position);
    const position = staffRolePositionFor(roster, actor, owner, tier);
    return roster.roles.length < MAX_ROLES && mayGiveAt(position, defaultStaffRoleTemplate(tier).permissions);
  };
}
