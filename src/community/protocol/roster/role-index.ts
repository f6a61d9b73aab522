import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Hex64, Role, Roster } from '../types.ts';

/** The owner isn't part of any roster: they have every permission and rank above all roles. */
export const emptyRoster: Roster = { roles: [], grants: [] };

/** The maximum number of roles in a roster. */
export const MAX_ROLES = 100;

/** Looks up a roster's roles by id and by member. */
export class RoleIndex {
  readonly byId = new Map<Hex64, Role>();
  /** The roles from all grants of a member. Ids of unknown roles are skipped. */
  readonly held = new Map<Pubkey, Role[]>();

  constructor(roster: Pick<Roster, 'roles' | 'grants'>) {
    for (const role of roster.roles) if (!this.byId.has(role.roleId)) this.byId.set(role.roleId, role);
    for (const { member, roleIds } of roster.grants) {
      const roles = this.rolesNamed(roleIds);
      if (roles.length > 0) this.held.set(member, [...(this.held.get(member) ?? []), ...roles]);
    }
  }

  role(roleId: Hex64): Role | undefined {
    return this.byId.get(roleId);
  }

  rolesNamed(roleIds: readonly Hex64[]): Role[] {
    return roleIds.flatMap((roleId) => this.byId.get(roleId) ?? []);
  }

  permissionsAbove(member: Pubkey, position: number): bigint {
    return permissionsOf(this.rolesAbove(member, position));
  }

  /** The member's best position among those above `position`. */
  highestPositionAbove(member: Pubkey, position: number): number | undefined {
    const positions = this.rolesAbove(member, position).map((role) => role.position);
    return positions.length > 0 ? Math.min(...positions) : undefined;
  }

  private rolesAbove(member: Pubkey, position: number): Role[] {
    return (this.held.get(member) ?? []).filter((role) => role.position < position);
  }
}

export const permissionsOf = (roles: readonly Role[]): bigint =>
  roles.reduce((bits, role) => bits | role.permissions, 0n);

interface KnownIndex {
  readonly index: RoleIndex;
  readonly roles: readonly Role[];
  readonly roleCount: number;
  readonly grantCount: number;
}

const known = new WeakMap<Roster['grants'], KnownIndex>();

/** The cached index of a roster. Rebuilt if a fold has extended the roster's lists since. */
export function roleIndexOf(roster: Roster): RoleIndex {
  const { roles, grants } = roster;
  const kept = known.get(grants);
  if (kept?.roles === roles && kept.roleCount === roles.length && kept.grantCount === grants.length) return kept.index;
  const index = new RoleIndex(roster);
  known.set(grants, { index, roles, roleCount: roles.length, grantCount: grants.length });
  return index;
}
