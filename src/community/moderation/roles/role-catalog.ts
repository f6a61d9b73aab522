import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RoleChoice } from '#src/chat/timeline/panels/moderation/role-picker.ts';
import { canActAtPosition } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { compareRoles } from '#src/community/protocol/roster/role-order.ts';
import type { ControlState } from '#src/community/protocol/types.ts';

/** All roles, highest first, and whether `me` may assign them. */
export const roleCatalog = ({ channels, ownerHex, roster }: ControlState, me: Pubkey | undefined): RoleChoice[] =>
  roster.roles.toSorted(compareRoles).map((role) => ({
    id: role.roleId,
    name: role.name,
    color: role.color,
    ...(role.scope.kind === 'channel' && { channelName: nameOfChannel(channels, role.scope.channelId) }),
    isAssignable: me !== undefined && canActAtPosition(roster, me, ownerHex, role.position, PERMISSIONS.MANAGE_ROLES),
  }));

function nameOfChannel(channels: ControlState['channels'], channelId: string): string | null {
  const channel = [...channels.values()].find(({ channelIdHex }) => channelIdHex === channelId.toLowerCase());
  return channel && !channel.deleted ? channel.name : null;
}
