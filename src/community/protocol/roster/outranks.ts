// Determines which members can act on others. A smaller position is a higher rank. The owner ranks above all others and
// can't be acted on.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Roster } from '../types.ts';
import { hasCommunityPermission, memberHasPermission } from './member-permissions.ts';
import { LOWEST_POSITION, PERMISSIONS } from './permissions.ts';
import { roleIndexOf } from './role-index.ts';

/** `undefined` for a member without roles, because @everyone has no rank. */
export const bestRolePosition = (roster: Roster, member: Pubkey): number | undefined =>
  roleIndexOf(roster).highestPositionAbove(member, Number.POSITIVE_INFINITY);

/** The member's rank, or the lowest one without roles. */
export const positionOf = (roster: Roster, member: Pubkey): number =>
  bestRolePosition(roster, member) ?? LOWEST_POSITION;

const outranksPosition = (roster: Roster, actor: Pubkey, owner: Pubkey, position: number): boolean =>
  actor === owner || (bestRolePosition(roster, actor) ?? Number.POSITIVE_INFINITY) < position;

export const outranks = (roster: Roster, actor: Pubkey, owner: Pubkey, target: Pubkey): boolean =>
  actor === owner || (target !== owner && outranksPosition(roster, actor, owner, positionOf(roster, target)));

export const canActAtPosition = (
  roster: Roster,
  actor: Pubkey,
  owner: Pubkey,
  position: number,
  bits: bigint,
): boolean =>
  actor === owner || (memberHasPermission(roster, actor, bits) && outranksPosition(roster, actor, owner, position));

export const canActOnMember = (roster: Roster, actor: Pubkey, owner: Pubkey, target: Pubkey, bits: bigint): boolean =>
  target !== owner && canActAtPosition(roster, actor, owner, positionOf(roster, target), bits);

export function canSetNickname(roster: Roster, actor: Pubkey, owner: Pubkey, target: Pubkey): boolean {
  if (actor !== target) return canActOnMember(roster, actor, owner, target, PERMISSIONS.MANAGE_NICKNAMES);
  return roster.everyone === undefined || hasCommunityPermission(roster, actor, owner, PERMISSIONS.CHANGE_NICKNAME);
}
