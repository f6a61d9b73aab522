import type { Pubkey } from '#src/core/contracts/ids.ts';
import { roleCatalog } from '#src/community/moderation/roles/role-catalog.ts';
import { canViewChannel, channelScopedRoles } from '#src/community/protocol/rules/channel-access.ts';
import { rankedRolesInOrder } from '#src/community/admin/roles/ranked/role-order.ts';
import { channelPermissions } from '#src/community/protocol/roster/channel-permissions.ts';
import type { CommunityChannel, ControlState, Role } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

export interface ChannelPanel {
  /** Whether the member may read the channel. */
  readonly isEntitled: (member: Pubkey) => boolean;
  /** Roles that give access to the channel and that the user may assign. */
  readonly addableRoles: readonly Pick<Role, 'roleId' | 'name'>[];
  /** Members who can't read the channel yet. */
  readonly candidates: readonly Pubkey[];
}

/** Who can read a channel, and who can be added. Everyone can read a public one. */
export function useChannelPanel(channel: CommunityChannel | undefined): ChannelPanel {
  const { control, me, members } = useCommunityPage();
  const isPublic = !channel?.isPrivate;
  if (isPublic || !control) return { isEntitled: () => isPublic, addableRoles: [], candidates: [] };
  const isEntitled = (member: Pubkey) => canViewChannel(control.roster, control.ownerHex, member, channel.idHex);
  const assignable = new Set(roleCatalog(control, me).flatMap(({ id, isAssignable }) => (isAssignable ? id : [])));
  return {
    isEntitled,
    addableRoles: accessRoles(control, channel).filter(({ roleId }) => assignable.has(roleId)),
    candidates: members.filter((member) => !isEntitled(member)),
  };
}

/** A member without roles or own rules. */
const NOBODY = '0'.repeat(64) as Pubkey;

function accessRoles(control: ControlState, { idHex }: CommunityChannel): readonly Role[] {
  const { ownerHex, roster } = control;
  return control.rankedRoster
    ? rankedRolesInOrder(control).filter(
        ({ roleId }) => channelPermissions(roster, ownerHex, NOBODY, idHex, true, [roleId]) !== 0n,
      )
    : channelScopedRoles(roster, idHex);
}
