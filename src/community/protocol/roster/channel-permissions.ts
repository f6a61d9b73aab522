import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Hex64, PermissionOverwrite, Roster } from '../types.ts';
import { memberRoles } from './member-permissions.ts';
import { ALL_PERMISSIONS, PERMISSIONS, holdsAll } from './permissions.ts';
import { permissionsOf, roleIndexOf } from './role-index.ts';

/**
 * The member's permissions in one channel; none if the member may not see it. `roleIds` replaces the member's own
 * roles.
 */
export function channelPermissions(
  roster: Roster,
  owner: Pubkey,
  member: Pubkey,
  channelId: ChannelId,
  isPrivate: boolean,
  roleIds?: readonly Hex64[],
): bigint {
  if (member === owner) return ALL_PERMISSIONS;
  const roles = roleIds ? roleIndexOf(roster).rolesNamed(roleIds) : memberRoles(roster, member);
  const overwrites = overwritesOf(roster, channelId);
  const community = (roster.everyone ?? 0n) | permissionsOf(roles);
  const created = roster.creators?.get(channelId) === member && holdsAll(community, PERMISSIONS.MANAGE_CHANNELS);

  let bits = apply(
    community,
    overwrites.filter(({ target }) => target.kind === 'everyone'),
  );
  // Private channels are only visible to their creator and to members whose role or own overwrite allows it.
  if (isPrivate) bits &= ~PERMISSIONS.VIEW_CHANNEL;
  const heldRoles = new Set(roles.map((role) => role.roleId));
  bits = apply(
    bits,
    overwrites.filter(({ target }) => target.kind === 'role' && heldRoles.has(target.id)),
  );
  if (created) bits |= PERMISSIONS.VIEW_CHANNEL;
  bits = apply(
    bits,
    overwrites.filter(({ target }) => target.kind === 'member' && target.id === member),
  );
  return holdsAll(bits, PERMISSIONS.VIEW_CHANNEL) ? bits : 0n;
}

/** Whether everyone may write in the channel. Always true without ranked roles. */
export function everyoneCanSend(roster: Roster, channelId: ChannelId): boolean {
  if (roster.everyone === undefined) return true;
  const overwrites = overwritesOf(roster, channelId).filter(({ target }) => target.kind === 'everyone');
  return holdsAll(apply(roster.everyone, overwrites), PERMISSIONS.SEND_MESSAGES);
}

/** Whether all members have these permissions in a non-private channel, regardless of their roles. */
export function areHeldByAll(roster: Roster, channelId: ChannelId, bits: bigint): boolean {
  const overwrites = overwritesOf(roster, channelId);
  const ofEveryone = overwrites.filter(({ target }) => target.kind === 'everyone');
  const isTaken = overwrites.some(({ deny, target }) => target.kind !== 'everyone' && (deny & bits) !== 0n);
  return !isTaken && holdsAll(apply(roster.everyone ?? 0n, ofEveryone), bits);
}

/** A channel that is synced with a category uses the category's overwrites instead of its own. */
export function overwritesOf(roster: Roster, channelId: ChannelId): readonly PermissionOverwrite[] {
  const scope = roster.syncs?.get(channelId) ?? channelId;
  return roster.overwrites?.filter((overwrite) => overwrite.scope === scope) ?? [];
}

/** Among overwrites of one level, an allow wins over a deny. */
function apply(bits: bigint, overwrites: readonly PermissionOverwrite[]): bigint {
  const denied = overwrites.reduce((all, { deny }) => all | deny, 0n);
  const allowed = overwrites.reduce((all, { allow }) => all | allow, 0n);
  return (bits & ~denied) | allowed;
}
