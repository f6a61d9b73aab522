import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { roleBelowNew } from '#src/community/admin/roles/ranked/role-order.ts';
import { useRoles } from '#src/community/admin/roles/use-roles.ts';
import type { StaffTier } from '#src/community/protocol/roster/staff-tier-of.ts';
import { findDefaultStaffRole } from '#src/community/protocol/roster/staff-tiers.ts';
import type { Community } from '#src/community/protocol/types.ts';

const MESSAGES = messageDescriptorMap({
  admin: { id: 'tavrinePage.tier.madeAdmin', defaultMessage: 'Made admin' },
  moderator: { id: 'tavrinePage.tier.madeModerator', defaultMessage: 'Made moderator' },
  standsAbove: {
    id: 'tavrinePage.tier.standsAbove',
    defaultMessage: 'Their new role stands above {role}. You can drag it down under “Roles”.',
  },
  removed: { id: 'tavrinePage.roles.removed', defaultMessage: 'Role removed' },
  failed: { id: 'tavrinePage.tier.changeFailed', defaultMessage: "Couldn't change role" },
});
const ACTIONS = messageDescriptorMap({
  makeAdmin: { id: 'tavrinePage.member.makeAdmin', defaultMessage: 'Make admin' },
  demoteToModerator: { id: 'tavrinePage.member.demoteToModerator', defaultMessage: 'Demote to moderator' },
  makeModerator: { id: 'tavrinePage.member.makeModerator', defaultMessage: 'Make moderator' },
  removeAdmin: { id: 'tavrinePage.member.removeAdmin', defaultMessage: 'Remove admin' },
  removeModerator: { id: 'tavrinePage.member.removeModerator', defaultMessage: 'Remove moderator' },
});

/** The label for assigning this tier; `null` removes the member from the staff. */
export function tierActionText(tier: StaffTier | null, current: StaffTier | undefined): MessageDescriptor {
  if (tier === 'admin') return ACTIONS.makeAdmin;
  if (tier === 'moderator') return current === 'admin' ? ACTIONS.demoteToModerator : ACTIONS.makeModerator;
  return current === 'admin' ? ACTIONS.removeAdmin : ACTIONS.removeModerator;
}

/** Changes a member's staff tier and reports the result. */
export function useTierChange(community: Community | undefined) {
  const { formatMessage } = useAppIntl();
  const { folded, isSettingTier, setTier } = useRoles(community);
  const me = useCurrentUser().user?.pubkey;
  /** Resolves to whether the change succeeded. */
  const changeTier = async (member: Pubkey, tier: StaffTier | null): Promise<boolean> => {
    const isNewRole = tier && folded && !findDefaultStaffRole(folded.roster, tier);
    const below = isNewRole && me ? roleBelowNew(folded, me, tier) : undefined;
    try {
      await setTier({ member, ...(tier && { tier }) });
      const title = formatMessage(MESSAGES[tier ?? 'removed']);
      toast({ title, ...(below && { description: formatMessage(MESSAGES.standsAbove, { role: below.name }) }) });
      return true;
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.failed), error);
      return false;
    }
  };
  return { changeTier, isChangingTier: isSettingTier };
}
