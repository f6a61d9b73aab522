import { LOWEST_POSITION } from '#src/community/protocol/roster/permissions.ts';
import { MAX_ROLES } from '#src/community/protocol/roster/role-index.ts';
import { findRole } from '#src/community/protocol/roster/member-permissions.ts';
import type { Role } from '#src/community/protocol/types.ts';
import { checkRoleName, type RankedEdit, rankedActor, requireServedHead } from './ranked-edit.ts';
import { refusal } from './refusals.ts';

const POSITIONS_END = LOWEST_POSITION - 1;

/** Validates a role of a community without ranked roles before it is saved. New roles are placed below all others. */
export function checkRoleV1Save({ actor, state }: Pick<RankedEdit, 'actor' | 'state'>, role: Role): Role {
  const { roster } = state;
  const { outranks, rank, supports } = rankedActor(state, actor);
  const name = checkRoleName(role.name);
  const saved = findRole(roster, role.roleId);
  if (!saved) {
    if (roster.roles.length >= MAX_ROLES) throw refusal('tooManyRoles', { max: MAX_ROLES });
    const taken = roster.roles.map((other) => other.position).filter((position) => position < POSITIONS_END);
    const position = Math.max(rank, 0, ...taken) + 1;
    if (position >= POSITIONS_END) throw refusal('noRoomBeneath');
    if (!supports(position, role.permissions)) throw refusal('bitsNotHeld');
    return { ...role, name, position };
  }
  requireServedHead(state, role.roleId);
  if (!outranks(saved.position) || !outranks(role.position)) {
    throw refusal(saved.position === role.position ? 'roleAbove' : 'moveAbove');
  }
  if (!supports(Math.min(saved.position, role.position), role.permissions)) throw refusal('bitsNotHeld');
  if (scopeOf(saved) !== scopeOf(role)) throw refusal('scopeFixed');
  return { ...role, name };
}

const scopeOf = ({ scope }: Role): string => (scope.kind === 'channel' ? scope.channelId.toLowerCase() : '');
