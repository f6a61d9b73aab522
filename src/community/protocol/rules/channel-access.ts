// Determines who can see a private channel and may therefore get its key.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { channelPermissions } from '../roster/channel-permissions.ts';
import { memberRoles } from '../roster/member-permissions.ts';
import { holdsAll, PERMISSIONS } from '../roster/permissions.ts';
import { compareRoles } from '../roster/role-order.ts';
import type { Hex64, Role, Roster } from '../types.ts';

/** Simulates a change of the member's roles. Removals take precedence. */
export interface RoleOverlay {
  readonly withRoleIds?: readonly Hex64[];
  readonly withoutRoleIds?: readonly Hex64[];
}

/** Treats the channel as private, so the permissions of @everyone don't make it visible. */
export function canViewChannel(
  roster: Roster | undefined,
  owner: Pubkey,
  member: Pubkey,
  channelId: ChannelId,
  overlay?: RoleOverlay,
): boolean {
  if (member === owner) return true;
  if (!roster) return false;
  if (roster.everyone !== undefined) {
    return holdsInPrivate(roster, owner, member, channelId, PERMISSIONS.VIEW_CHANNEL, overlay);
  }
  const held = new Set(overlaidRoleIds(roster, member, overlay));
  return channelScopedRoles(roster, channelId).some(({ roleId }) => held.has(roleId));
}

/** Without ranked roles, members who can see a channel can read all of it. */
export const canReadChannelHistory = (
  roster: Roster,
  owner: Pubkey,
  member: Pubkey,
  channelId: ChannelId,
  overlay?: RoleOverlay,
): boolean =>
  roster.everyone === undefined ||
  holdsInPrivate(roster, owner, member, channelId, PERMISSIONS.READ_MESSAGE_HISTORY, overlay);

/** The roles that give access to a private channel in a community without ranked roles, highest first. */
export function channelScopedRoles({ roles }: Roster, channelId: ChannelId): readonly Role[] {
  return roles
    .filter(({ scope }) => scope.kind === 'channel' && scope.channelId.toLowerCase() === channelId)
    .toSorted(compareRoles);
}

const holdsInPrivate = (
  roster: Roster,
  owner: Pubkey,
  member: Pubkey,
  channelId: ChannelId,
  bits: bigint,
  overlay?: RoleOverlay,
): boolean =>
  holdsAll(
    channelPermissions(roster, owner, member, channelId, true, overlay && overlaidRoleIds(roster, member, overlay)),
    bits,
  );

function overlaidRoleIds(
  roster: Roster,
  member: Pubkey,
  { withRoleIds = [], withoutRoleIds = [] }: RoleOverlay = {},
): readonly Hex64[] {
  const held = [...memberRoles(roster, member).map(({ roleId }) => roleId), ...withRoleIds];
  return held.filter((roleId) => !withoutRoleIds.includes(roleId));
}
