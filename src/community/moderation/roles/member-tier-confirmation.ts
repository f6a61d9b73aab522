import { Shield, ShieldMinus, ShieldPlus } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { confirmationOf } from '#src/chat/timeline/panels/moderation/confirmation-of.ts';
import type { ModerationConfirmation } from '#src/chat/timeline/panels/moderation/types.ts';

/** Changes of a member's staff tier. */
export type TierChange = 'admin' | 'moderator' | 'demote' | 'remove';

const TEXTS = {
  admin: messageDescriptorMap({
    title: { id: 'memberTierConfirm.tavrine.admin.title', defaultMessage: 'make admin?' },
    confirmLabel: { id: 'memberTierConfirm.tavrine.admin.confirmLabel', defaultMessage: 'Make admin' },
    theyGetEveryManagementPermission: {
      id: 'memberTierConfirm.tavrine.admin.theyGetEveryManagementPermission',
      defaultMessage:
        'They get every management permission: roles, channels, community settings, invites, pins, and kicking or banning members.',
    },
    theyCanPromoteDemoteKick: {
      id: 'memberTierConfirm.tavrine.admin.theyCanPromoteDemoteKick',
      defaultMessage: 'They can promote, demote, kick and ban anyone ranked below them, including moderators.',
    },
    onlyTheOwnerCanRemove: {
      id: 'memberTierConfirm.tavrine.admin.onlyTheOwnerCanRemove',
      defaultMessage: 'Only the owner can remove an admin.',
    },
  }),
  moderator: messageDescriptorMap({
    title: { id: 'memberTierConfirm.tavrine.moderator.title', defaultMessage: 'make moderator?' },
    confirmLabel: { id: 'memberTierConfirm.tavrine.moderator.confirmLabel', defaultMessage: 'Make moderator' },
    theyCanKickAndBan: {
      id: 'memberTierConfirm.tavrine.moderator.theyCanKickAndBan',
      defaultMessage: "They can kick and ban members, hide other members' messages, and use @everyone.",
    },
    theyCantChangeRolesChannels: {
      id: 'memberTierConfirm.tavrine.moderator.theyCantChangeRolesChannels',
      defaultMessage: "They can't change roles, channels or community settings.",
    },
    adminsAndTheOwnerCan: {
      id: 'memberTierConfirm.tavrine.moderator.adminsAndTheOwnerCan',
      defaultMessage: 'Admins and the owner can remove the role later.',
    },
  }),
  demote: messageDescriptorMap({
    title: { id: 'memberTierConfirm.tavrine.demote.title', defaultMessage: 'demote to moderator?' },
    confirmLabel: { id: 'memberTierConfirm.tavrine.demote.confirmLabel', defaultMessage: 'Demote' },
    theyLoseRolesChannelsCommunity: {
      id: 'memberTierConfirm.tavrine.demote.theyLoseRolesChannelsCommunity',
      defaultMessage: 'They lose roles, channels, community settings and invites.',
    },
    theyKeepKickingBanningHiding: {
      id: 'memberTierConfirm.tavrine.demote.theyKeepKickingBanningHiding',
      defaultMessage: 'They keep kicking, banning, hiding messages and @everyone.',
    },
    onlyTheOwnerCanMake: {
      id: 'memberTierConfirm.tavrine.demote.onlyTheOwnerCanMake',
      defaultMessage: 'Only the owner can make them an admin again.',
    },
  }),
  remove: messageDescriptorMap({
    title: { id: 'memberTierConfirm.tavrine.remove.title', defaultMessage: 'remove staff role?' },
    confirmLabel: { id: 'memberTierConfirm.tavrine.remove.confirmLabel', defaultMessage: 'Remove role' },
    theyLoseEveryPermissionThis: {
      id: 'memberTierConfirm.tavrine.remove.theyLoseEveryPermissionThis',
      defaultMessage: 'They lose every permission this role gave them and become a regular member.',
    },
    theirMembershipMessagesAndAny: {
      id: 'memberTierConfirm.tavrine.remove.theirMembershipMessagesAndAny',
      defaultMessage: 'Their membership, messages and any custom roles are unaffected.',
    },
  }),
} as const;

const ICONS = { admin: ShieldPlus, moderator: Shield, demote: Shield, remove: ShieldMinus } as const;

/** The confirmation text for a change of a member's staff tier. */
export const memberTierConfirmation = (change: TierChange): ModerationConfirmation =>
  confirmationOf(ICONS[change], TEXTS[change]);
