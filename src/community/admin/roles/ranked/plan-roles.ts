// Plans creating, changing and deleting ranked roles. Members can only manage roles below their own best role.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { LOWEST_POSITION } from '#src/community/protocol/roster/permissions.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import {
  serializeEveryone,
  serializeRoleDeletion,
  serializeRoleV2,
} from '#src/community/protocol/roster/role-content.ts';
import { MAX_ROLES } from '#src/community/protocol/roster/role-index.ts';
import type { Hex64, Role, StreamRumor } from '#src/community/protocol/types.ts';
import {
  checkRoleName,
  idsOf,
  newEntityId,
  type RankedEdit,
  rankedActor,
  rankedEdition,
  requireRankedRoster,
  requireServedHead,
} from './ranked-edit.ts';
import { refusal } from './refusals.ts';
import { rankedRolesInOrder, requireRole, roleHolders } from './role-order.ts';

/** The editable fields of a role. */
export interface RoleFields {
  readonly name: string;
  readonly permissions: bigint;
  readonly color: number;
  readonly display?: boolean;
  readonly mentionable?: boolean;
  readonly extra?: Role['extra'];
}

export interface CreatedRole {
  readonly role: Role;
  readonly rumor: StreamRumor;
}

/** `index`: among the ranked roles; at the bottom if omitted. */
export function planCreateRole(edit: RankedEdit, fields: RoleFields, index?: number): CreatedRole {
  const { actor, state } = edit;
  requireRankedRoster(state);
  const { isOwner, rank: actorRank, supports } = rankedActor(state, actor);
  if (state.roster.roles.length >= MAX_ROLES) throw refusal('tooManyRoles', { max: MAX_ROLES });
  const name = checkRoleName(fields.name);
  const roles = rankedRolesInOrder(state);
  const at = clampIndex(index, roles.length);
  const [above, below] = [roles[at - 1], roles[at]];
  if (index !== undefined && !isOwner && (!above || actorRank > above.position)) throw refusal('createAbove');
  const position = (above?.position ?? 0) + 1;
  if (!supports(position, fields.permissions)) throw refusal('bitsNotHeld');
  const rank = rankKeyBetween(above?.rank, below?.rank);
  if (rank === undefined) throw refusal(below ? 'noRoomBetween' : 'noRoomBottom');
  const role: Role = {
    roleId: newEntityId(),
    position,
    rank,
    scope: { kind: 'server' },
    ...(fields.extra && { extra: fields.extra }),
    ...shownFields(fields),
    name,
  };
  return { role, rumor: rankedEdition(edit, EDITION.role, role.roleId, serializeRoleV2(role)) };
}

export interface EditedRole {
  readonly rumor: StreamRumor;
  /** Whether the role, and thereby its holders, lose a permission. */
  readonly reduces: boolean;
  readonly holders: readonly Pubkey[];
}

export function planEditRole(edit: RankedEdit, roleId: Hex64, fields: RoleFields): EditedRole {
  const { actor, state } = edit;
  requireRankedRoster(state);
  const { outranks, supports } = rankedActor(state, actor);
  const role = requireRole(state, roleId);
  requireServedHead(state, roleId);
  if (!outranks(role.position)) throw refusal('roleAbove');
  if (!supports(role.position, fields.permissions)) throw refusal('bitsNotHeld');
  const name = checkRoleName(fields.name);
  const { display: _, mentionable: __, ...kept } = role;
  const next: Role = { ...kept, ...shownFields(fields), name, extra: { ...role.extra, ...fields.extra } };
  return {
    rumor: rankedEdition(edit, EDITION.role, roleId, serializeRoleV2(next)),
    reduces: losesPermissions(role, fields.permissions),
    holders: roleHolders(state, roleId),
  };
}

export const losesPermissions = ({ permissions }: Pick<Role, 'permissions'>, next: bigint): boolean =>
  (permissions & ~next) !== 0n;

export function planDeleteRole(edit: RankedEdit, roleId: Hex64): Omit<EditedRole, 'reduces'> {
  const { actor, state } = edit;
  requireRankedRoster(state);
  const { outranks, supports } = rankedActor(state, actor);
  const { position } = requireRole(state, roleId);
  requireServedHead(state, roleId);
  if (!outranks(position) || !supports(position)) throw refusal('deleteAbove');
  return {
    rumor: rankedEdition(edit, EDITION.role, roleId, serializeRoleDeletion(roleId)),
    holders: roleHolders(state, roleId),
  };
}

/** Sets the permissions of @everyone. The owner can do this even if the current ones can't be read. */
export function planSetEveryone(edit: RankedEdit, permissions: bigint): StreamRumor {
  const { actor, state } = edit;
  if (actor !== state.ownerHex) requireRankedRoster(state);
  else if (!state.rankedRoster) throw refusal('legacyRoster');
  if (!rankedActor(state, actor).supports(LOWEST_POSITION, permissions)) throw refusal('everyoneBits');
  const content = serializeEveryone(permissions, state.roster.legacyChannels);
  return rankedEdition(edit, EDITION.role, idsOf(edit).everyone, content);
}

export const clampIndex = (index: number | undefined, count: number): number =>
  index === undefined ? count : Math.min(Math.max(index, 0), count);

const shownFields = ({ color, display, mentionable, permissions }: RoleFields) => ({
  color,
  permissions,
  ...(display && { display }),
  ...(mentionable && { mentionable }),
});
