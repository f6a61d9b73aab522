import { Ban, Pencil, Shield, ShieldMinus, ShieldPlus, Unlock, UserRoundX } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { RolePicker } from '#src/chat/timeline/panels/moderation/role-picker.ts';
import type { ModerationAction } from '#src/chat/timeline/panels/moderation/types.ts';
import type { UserModerationRules } from '#src/chat/timeline/panels/moderation/user-moderation-context.ts';
import { useGuestbookModeration } from '#src/community/admin/guestbook/use-guestbook-moderation.ts';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import { useModeration } from '#src/community/moderation/actions/use-moderation.ts';
import { useUnban } from '#src/community/moderation/members/use-unban.ts';
import { useStaffReports } from '#src/community/moderation/reports/use-staff-reports.ts';
import { memberTierConfirmation, type TierChange } from '#src/community/moderation/roles/member-tier-confirmation.ts';
import { roleCatalog } from '#src/community/moderation/roles/role-catalog.ts';
import { useRoleToggles } from '#src/community/moderation/roles/use-role-toggles.ts';
import { tierActionText, useTierChange } from '#src/community/moderation/roles/use-tier-change.ts';
import { useTimeoutActions } from '#src/community/moderation/time-outs/use-timeout-actions.ts';
import { canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { assignableStaffTiers, staffTierByGrant } from '#src/community/protocol/roster/staff-tiers.ts';
import type { StaffTier } from '#src/community/protocol/roster/staff-tier-of.ts';
import { hasOtherInviteRegistries } from '#src/community/protocol/rules/invite-registries.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  nickname: { id: 'tavrinePage.member.nickname', defaultMessage: 'Change nickname' },
  kick: { id: 'tavrinePage.member.kick', defaultMessage: 'Kick' },
  ban: { id: 'tavrinePage.member.ban', defaultMessage: 'Ban' },
  banLockOut: { id: 'tavrinePage.member.banLockOut', defaultMessage: 'Ban & lock out' },
  unban: { id: 'tavrinePage.member.unban', defaultMessage: 'Unban' },
});

export interface MemberActionsProps {
  readonly onChange: (rules: UserModerationRules) => void;
}

/** Reports what the user may do to each member. Renders nothing. */
export function MemberActions({ onChange }: MemberActionsProps) {
  const rules = useMemberActions();
  const notify = useEffectEvent(onChange);
  useEffect(() => notify(rules), [rules]);
  return null;
}

function useMemberActions(): UserModerationRules {
  const { formatMessage } = useAppIntl();
  const { can, community, control, me, members, owner } = useCommunityPage();
  const open = useOpenPageDialog();
  const guestbook = useGuestbookModeration(community);
  const moderation = useModeration(community, members);
  const { banned, canBan, canKick, canRekey } = moderation;
  const unban = useUnban(moderation);
  const { changeTier } = useTierChange(community);
  const timeoutActions = useTimeoutActions(community);
  const toggles = useRoleToggles();
  const reportTo = useStaffReports(community);
  const catalog = control ? roleCatalog(control, me) : [];

  const tierActions = (target: Pubkey): ModerationAction[] => {
    if (!can.manageRoles || !control || !me) return [];
    const current = staffTierByGrant(control.roster, target);
    const entry = (tier: StaffTier | null): Pick<ModerationAction, 'id' | 'icon'> & { change: TierChange } => {
      if (tier === 'admin') return { id: 'make-admin', icon: ShieldPlus, change: 'admin' };
      if (!tier) return { id: 'remove-tier', icon: ShieldMinus, change: 'remove' };
      return { id: 'make-moderator', icon: Shield, change: current === 'admin' ? 'demote' : 'moderator' };
    };
    return assignableStaffTiers(control.roster, me, control.ownerHex, target).map((tier) => {
      const { change, ...action } = entry(tier);
      return {
        ...action,
        label: formatMessage(tierActionText(tier, current)),
        confirm: memberTierConfirmation(change),
        onSelect: () => void changeTier(target, tier),
      };
    });
  };

  const banActions = (target: Pubkey): ModerationAction[] => {
    if (!can.ban || !control || !me) return [];
    if (banned.has(target)) {
      return [{ id: 'unban', icon: Unlock, label: formatMessage(MESSAGES.unban), onSelect: () => void unban(target) }];
    }
    if (!canBan(target)) return [];
    const locksOut = canRekey && !hasOtherInviteRegistries(control, me, openDoor(), [target]);
    const label = formatMessage(locksOut ? MESSAGES.banLockOut : MESSAGES.ban);
    const ban = () => open({ kind: 'ban', targets: [target] });
    return [{ id: 'ban', icon: Ban, destructive: true, label, onSelect: ban }];
  };

  const actionsFor = (person: string): readonly ModerationAction[] => {
    const target = person as Pubkey;
    if (!me) return [];
    const nickname: ModerationAction = {
      id: 'nickname',
      icon: Pencil,
      label: formatMessage(MESSAGES.nickname),
      onSelect: () => open({ kind: 'nickname', pubkey: target }),
    };
    const ofName = guestbook.mayNickname(target) ? [nickname] : [];
    if (target === me) return ofName;
    const kick: ModerationAction = {
      id: 'kick',
      icon: UserRoundX,
      label: formatMessage(MESSAGES.kick),
      onSelect: () => open({ kind: 'kick', targets: [target] }),
    };
    return [
      ...ofName,
      ...tierActions(target),
      ...(can.kick && canKick(target) ? [kick] : []),
      ...timeoutActions(target),
      ...banActions(target),
    ];
  };

  const rolePickerFor = (person: string): RolePicker | undefined => {
    const target = person as Pubkey;
    if (!can.manageRoles || !control || !me || !catalog.some(({ isAssignable }) => isAssignable)) return undefined;
    const isOwnerSelf = me === owner && target === owner;
    if (!isOwnerSelf && !canActOnMember(control.roster, me, control.ownerHex, target, PERMISSIONS.MANAGE_ROLES)) {
      return undefined;
    }
    return {
      catalog,
      heldRoleIds: toggles.rolesFor(target),
      isToggling: (roleId) => toggles.isToggling(target, roleId),
      onToggle: (roleId, isOn) => toggles.toggle(target, roleId, isOn),
    };
  };
  return { actionsFor, rolePickerFor, reportTo, askToReport: (report) => open({ kind: 'report', ...report }) };
}
