import type { Pubkey } from '#src/core/contracts/ids.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { findRole } from '#src/community/protocol/roster/member-permissions.ts';
import { bestRolePosition, positionOf } from '#src/community/protocol/roster/outranks.ts';
import { LOWEST_POSITION } from '#src/community/protocol/roster/permissions.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import { serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import type { Grant, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { clampIndex } from './plan-roles.ts';
import {
  idsOf,
  type RankedEdit,
  rankedActor,
  rankedEdition,
  requireRankedRoster,
  requireServedHead,
} from './ranked-edit.ts';
import { refusal } from './refusals.ts';
import { rankedRolesInOrder, requireRole, roleHolders } from './role-order.ts';

export interface MovedRole {
  readonly rumor: StreamRumor;
  readonly rank: string;
  /** Grants by members who will no longer rank above the role. The actor has to write them again. */
  readonly resign: readonly Pick<Grant, 'member' | 'roleIds'>[];
  readonly lowers: boolean;
  readonly holders: readonly Pubkey[];
}

/** `index`: among the ranked roles without the moved one. */
export function planMoveRole(edit: RankedEdit, roleId: Hex64, index: number): MovedRole {
  const { actor, state } = edit;
  requireRankedRoster(state);
  const { isOwner, outranks, rank: actorRank, supports } = rankedActor(state, actor);
  const role = requireRole(state, roleId);
  requireServedHead(state, roleId);
  const others = rankedRolesInOrder(state).filter((other) => other.roleId !== roleId);
  const at = clampIndex(index, others.length);
  const [above, below] = [others[at - 1], others[at]];
  const position = (above?.position ?? 0) + 1;
  const landsBeneath = isOwner || (above !== undefined && actorRank <= above.position);
  if (!outranks(role.position) || !landsBeneath) throw refusal('moveAbove');
  if (!supports(Math.min(role.position, position), role.permissions)) throw refusal('moveBits', { role: role.name });
  const rank = rankKeyBetween(above?.rank, below?.rank);
  if (rank === undefined) throw refusal('noRoomBetween');

  const resign = grantsLosingTheirAuthor(edit, roleId, position);
  const mayGive = ({ member, roleIds }: Pick<Grant, 'member' | 'roleIds'>): boolean => {
    const standing = positionOf(state.roster, member);
    const positions = roleIds.map((id) => findRole(state.roster, id)?.position ?? LOWEST_POSITION);
    return outranks(standing) && supports(Math.min(position, standing, ...positions));
  };
  if (!resign.every(mayGive)) throw refusal('moveOrphans', { role: role.name });
  return {
    rumor: rankedEdition(edit, EDITION.role, roleId, serializeRoleV2({ ...role, rank })),
    rank,
    resign,
    lowers: role.rank !== undefined && rank > role.rank,
    holders: roleHolders(state, roleId),
  };
}

function grantsLosingTheirAuthor(edit: RankedEdit, roleId: Hex64, position: number): MovedRole['resign'] {
  const { headEditions, ownerHex, roster } = edit.state;
  return roster.grants
    .filter(({ member, roleIds }) => {
      const author = headEditions.get(idsOf(edit).grant(member))?.author;
      if (!roleIds.includes(roleId) || author === undefined || author === ownerHex) return false;
      return (bestRolePosition(roster, author) ?? LOWEST_POSITION) >= position;
    })
    .map(({ member, roleIds }) => ({ member, roleIds }));
}

export interface RoleMove {
  readonly roleId: Hex64;
  readonly index: number;
}

/** The smallest sequence of moves that results in this order. Roles missing from it go last. */
export function planRoleReorder(state: RankedEdit['state'], ordered: readonly Hex64[]): readonly RoleMove[] {
  const current = rankedRolesInOrder(state).map(({ roleId }) => roleId);
  const wanted = [...new Set([...ordered.filter((roleId) => current.includes(roleId)), ...current])];
  const staying = new Set(longestRisingRun(wanted.map((roleId) => current.indexOf(roleId))).map((at) => wanted[at]));
  const working = [...current];
  return wanted.flatMap((roleId, place) => {
    if (staying.has(roleId)) return [];
    working.splice(working.indexOf(roleId), 1);
    const before = wanted[place - 1];
    const index = before === undefined ? 0 : working.indexOf(before) + 1;
    working.splice(index, 0, roleId);
    return { roleId, index };
  });
}

/** The indexes of the longest increasing subsequence. */
function longestRisingRun(values: readonly number[]): readonly number[] {
  const runs: (readonly number[])[] = [];
  let longest: readonly number[] = [];
  values.forEach((value, place) => {
    let before: readonly number[] = [];
    runs.forEach((run, earlier) => {
      if ((values[earlier] ?? value) < value && run.length > before.length) before = run;
    });
    const run = [...before, place];
    runs.push(run);
    if (run.length > longest.length) longest = run;
  });
  return longest;
}
