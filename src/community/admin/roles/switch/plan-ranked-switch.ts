// Communities from before roles had ranks have roles with positions, some for a single channel. Their owner can switch
// to ranked roles, permanently, with one long list of editions.
import { isHex64 } from '#src/core/contracts/ids.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import {
  DEFAULT_EVERYONE_PERMISSIONS,
  hasStaffPermission,
  holdsAll,
  PERMISSIONS,
} from '#src/community/protocol/roster/permissions.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import { serializeEveryone, serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import type { ChannelKey, Hex64, PermissionOverwrite, Role, StreamRumor } from '#src/community/protocol/types.ts';
import { idsOf, type RankedEdit, rankedEdition, requireServedHead } from '../ranked/ranked-edit.ts';
import { refusal } from '../ranked/refusals.ts';
import { planRankedChannelLayout, type RankedLayout } from './plan-ranked-channel-layout.ts';

/** The maximum number of channels that keep the old rules, all of which are listed in the edition about @everyone. */
const MAX_CHANNELS = 256;

export function planRankedSwitch(
  edit: RankedEdit,
  everyone: bigint = DEFAULT_EVERYONE_PERMISSIONS,
  heldPrivateChannels: readonly ChannelKey[] = [],
): RankedLayout {
  const { actor, state } = edit;
  if (actor !== state.ownerHex) throw refusal('ownerSwitches');
  if (state.rankedRoster) throw refusal('alreadyRanked');
  const live = [...state.channels.values()].filter(({ deleted }) => !deleted).map(({ channelIdHex }) => channelIdHex);
  if (live.length > MAX_CHANNELS) throw refusal('tooManyChannelsToSwitch', { max: MAX_CHANNELS });

  const roles = state.roster.roles.toSorted(compareRoles);
  const layout = planRankedChannelLayout(edit, heldPrivateChannels);
  const rumors = [
    ...rankedRoles(edit, roles),
    ...overwritesOf(roles).map((overwrite) =>
      rankedEdition(edit, EDITION.overwrite, idsOf(edit).overwrite(overwrite), serializeOverwrite(overwrite)),
    ),
    rankedEdition(edit, EDITION.role, idsOf(edit).everyone, serializeEveryone(everyone, live)),
    ...layout.rumors,
  ];
  return { rumors, unfiled: layout.unfiled };
}

/** Roles with the same position get the same rank. */
function rankedRoles(edit: RankedEdit, roles: readonly Role[]): readonly StreamRumor[] {
  let rank: string | undefined;
  return roles.map((role, index) => {
    requireServedHead(edit.state, role.roleId);
    if (roles[index - 1]?.position !== role.position) {
      rank = rankKeyBetween(rank);
      if (rank === undefined) throw refusal('tooManyToCarry');
    }
    const { permissions } = role;
    const managesRoles = holdsAll(permissions, PERMISSIONS.MANAGE_ROLES);
    const display = role.display === true || hasStaffPermission(permissions);
    const content = serializeRoleV2({
      ...role,
      rank,
      // Members can't grant permissions that they don't have themselves.
      permissions: managesRoles ? permissions | DEFAULT_EVERYONE_PERMISSIONS : permissions,
      ...(display && { display }),
    });
    return rankedEdition(edit, EDITION.role, role.roleId, content);
  });
}

/** A role for a single channel becomes a community-wide role with access to this channel. */
function overwritesOf(roles: readonly Role[]): readonly PermissionOverwrite[] {
  const scoped = roles.flatMap(({ roleId, scope }): { readonly roleId: Hex64; readonly channelId: Hex64 }[] => {
    const channelId = scope.kind === 'channel' ? scope.channelId.toLowerCase() : undefined;
    return isHex64(channelId) ? [{ roleId, channelId }] : [];
  });
  return scoped
    .sort((a, b) => (a.channelId < b.channelId ? -1 : Number(a.channelId > b.channelId)))
    .map(({ channelId, roleId }) => ({
      scope: channelId,
      target: { kind: 'role', id: roleId },
      allow: PERMISSIONS.VIEW_CHANNEL,
      deny: 0n,
    }));
}
