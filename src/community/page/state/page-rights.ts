import type { Pubkey } from '#src/core/contracts/ids.ts';
import { channelPermissions } from '#src/community/protocol/roster/channel-permissions.ts';
import {
  hasChannelScopedPermission,
  hasCommunityPermission,
} from '#src/community/protocol/roster/member-permissions.ts';
import { holdsAll, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import type { CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import type { PageRights } from '#src/community/view/community-page.ts';

/** The permissions from the member's roles. */
export function roleRights(
  state: ControlState | undefined,
  member: Pubkey | undefined,
  channel: CommunityChannel | undefined,
): Omit<PageRights, 'write' | 'post'> {
  const may = (bits: bigint): boolean =>
    state !== undefined && member !== undefined && hasCommunityPermission(state.roster, member, state.ownerHex, bits);
  return {
    manageRoles: may(P.MANAGE_ROLES),
    manageMetadata: may(P.MANAGE_METADATA),
    manageChannels: may(P.MANAGE_CHANNELS),
    createInvite: may(P.CREATE_INVITE),
    kick: may(P.KICK),
    ban: may(P.BAN),
    manageMessagesHere: mayManageMessages(state, member, channel),
  };
}

/** Whether the member may moderate others' messages in the channel. */
function mayManageMessages(
  state: ControlState | undefined,
  member: Pubkey | undefined,
  channel: CommunityChannel | undefined,
): boolean {
  if (!state || !member || !channel) return false;
  const { ownerHex, rankedRoster, roster } = state;
  const { idHex, isPrivate } = channel;
  return rankedRoster
    ? holdsAll(channelPermissions(roster, ownerHex, member, idHex, isPrivate), P.MANAGE_MESSAGES)
    : hasChannelScopedPermission(roster, member, ownerHex, idHex, P.MANAGE_MESSAGES);
}
