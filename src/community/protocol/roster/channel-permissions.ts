import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Hex64, PermissionOverwrite, Roster } from '../types.ts';
import { memberRoles } from './member-permissions.ts';
import { ALL_PERMISSIONS, PERMISSIONS, holdsAll } from './permissions.ts';
import { permissionsOf, roleIndexOf } from './role-index.ts';

/**
 * What a member may do in one channel; nothing at all when it may not see the channel.
 * `roleIds` asks for someone who holds those roles instead of the member's own.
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
  // A private channel is seen only by whom a role, its creation or an overwrite of their own lets in.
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

/** Whether only chosen members write here. Always true without ranked roles. */
export function everyoneCanSend(roster: Roster, channelId: ChannelId): boolean {
  if (roster.everyone === undefined) return true;
  const overwrites = overwritesOf(roster, channelId).filter(({ target }) => target.kind === 'everyone');
  return holdsAll(apply(roster.everyone, overwrites), PERMISSIONS.SEND_MESSAGES);
}

/** Whether every member holds these in a channel that is not private, whatever roles they have. */
export function areHeldByAll(roster: Roster, channelId: ChannelId, bits: bigint): boolean {
  const overwrites = overwritesOf(roster, channelId);
  const ofEveryone = overwrites.filter(({ target }) => target.kind === 'everyone');
  const isTaken = overwrites.some(({ deny, target }) => target.kind !== 'everyone' && (deny & bits) !== 0n);
  return !isTaken && holdsAll(apply(roster.everyone ?? 0n, ofEveryone), bits);
}

/** A channel that follows a category takes the category's overwrites instead of its own. */
function overwritesOf(roster: Roster, channelId: ChannelId): readonly PermissionOverwrite[] {
  const scope = roster.syncs?.get(channelId) ?? channelId;
  return roster.overwrites?.filter((overwrite) => overwrite.scope === scope) ?? [];
}

/** Among overwrites of one level, an allow wins over a deny. */
function apply(bits: bigint, overwrites: readonly PermissionOverwrite[]): bigint {
  const denied = overwrites.reduce((all, { deny }) => all | deny, 0n);
  const allowed = overwrites.reduce((all, { allow }) => all | allow, 0n);
  return (bits & ~denied) | allowed;
}
