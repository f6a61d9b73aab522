import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Hex64, Role, Roster } from '../types.ts';
import { MANAGER_PERMISSIONS, holdsAll } from './permissions.ts';
import { permissionsOf, roleIndexOf } from './role-index.ts';

export const findRole = (roster: Roster, roleId: Hex64): Role | undefined => roleIndexOf(roster).role(roleId);

export const memberRoles = (roster: Roster, member: Pubkey): readonly Role[] =>
  roleIndexOf(roster).held.get(member) ?? [];

/** The member's permissions in the whole community, from roles and @everyone. */
export const memberPermissions = (roster: Roster, member: Pubkey): bigint =>
  (roster.everyone ?? 0n) | permissionsOf(memberRoles(roster, member));

/** Ignores that the owner has all permissions without any role: see `hasCommunityPermission`. */
export const memberHasPermission = (roster: Roster, member: Pubkey, bits: bigint): boolean =>
  holdsAll(memberPermissions(roster, member), bits);

export const hasCommunityPermission = (roster: Roster, actor: Pubkey, owner: Pubkey, bits: bigint): boolean =>
  actor === owner || memberHasPermission(roster, actor, bits);

/** The permissions from the member's roles above `position`. @everyone is below all of them. */
export const permissionsAbovePosition = (roster: Roster, member: Pubkey, position: number): bigint =>
  roleIndexOf(roster).permissionsAbove(member, position);

/** The member's role permissions in one channel of a community without ranked roles. */
function channelScopedPermissions(roster: Roster, member: Pubkey, channelId: ChannelId): bigint {
  return permissionsOf(
    memberRoles(roster, member).filter(({ scope }) => scope.kind === 'server' || scope.channelId === channelId),
  );
}

export const hasChannelScopedPermission = (
  roster: Roster,
  actor: Pubkey,
  owner: Pubkey,
  channelId: ChannelId,
  bits: bigint,
): boolean => actor === owner || holdsAll(channelScopedPermissions(roster, actor, channelId), bits);

/** Managers write control editions, so they get the community's control key. */
export const isCommunityManager = (roster: Roster, member: Pubkey, owner: Pubkey): boolean =>
  member === owner || (memberPermissions(roster, member) & MANAGER_PERMISSIONS) !== 0n;

export const rolesIncludeManager = (roster: Roster, roleIds: readonly Hex64[]): boolean =>
  (permissionsOf(roleIndexOf(roster).rolesNamed(roleIds)) & MANAGER_PERMISSIONS) !== 0n;
