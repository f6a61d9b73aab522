import { Shield, ShieldMinus, ShieldPlus } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ModerationConfirmation } from './types.ts';

/** What can happen to somebody's place in the staff. */
export type TierChange = 'admin' | 'moderator' | 'demote' | 'remove';

/** Beside title and button stands what follows, in this order. */
const COMMUNITY_TEXTS = {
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
/** Here the relay decides what somebody may do. */
const GROUP_TEXTS = {
  admin: messageDescriptorMap({
    title: { id: 'memberTierConfirm.nip29.admin.title', defaultMessage: 'make admin?' },
    confirmLabel: { id: 'memberTierConfirm.nip29.admin.confirmLabel', defaultMessage: 'Make admin' },
    adminsCanAddAndRemove: {
      id: 'memberTierConfirm.nip29.admin.adminsCanAddAndRemove',
      defaultMessage: 'Admins can add and remove members, change roles and edit this channel.',
    },
    otherAdminsCanUndoThis: {
      id: 'memberTierConfirm.nip29.admin.otherAdminsCanUndoThis',
      defaultMessage: 'Other admins can undo this. The relay decides exactly what admins may do.',
    },
  }),
  moderator: messageDescriptorMap({
    title: { id: 'memberTierConfirm.nip29.moderator.title', defaultMessage: 'make moderator?' },
    confirmLabel: { id: 'memberTierConfirm.nip29.moderator.confirmLabel', defaultMessage: 'Make moderator' },
    moderatorsHelpManageThisChannel: {
      id: 'memberTierConfirm.nip29.moderator.moderatorsHelpManageThisChannel',
      defaultMessage: 'Moderators help manage this channel. The relay decides exactly what they may do.',
    },
    adminsCanRemoveTheRole: {
      id: 'memberTierConfirm.nip29.moderator.adminsCanRemoveTheRole',
      defaultMessage: 'Admins can remove the role later.',
    },
  }),
  demote: messageDescriptorMap({
    title: { id: 'memberTierConfirm.nip29.demote.title', defaultMessage: 'demote to moderator?' },
    confirmLabel: { id: 'memberTierConfirm.nip29.demote.confirmLabel', defaultMessage: 'Demote' },
    theyLoseAdminPowersIn: {
      id: 'memberTierConfirm.nip29.demote.theyLoseAdminPowersIn',
      defaultMessage: 'They lose admin powers in this channel and keep moderator ones.',
    },
    anyAdminCanMakeThem: {
      id: 'memberTierConfirm.nip29.demote.anyAdminCanMakeThem',
      defaultMessage: 'Any admin can make them an admin again.',
    },
  }),
  remove: messageDescriptorMap({
    title: { id: 'memberTierConfirm.nip29.remove.title', defaultMessage: 'remove staff role?' },
    confirmLabel: { id: 'memberTierConfirm.nip29.remove.confirmLabel', defaultMessage: 'Remove role' },
    theyLoseTheirAdminOr: {
      id: 'memberTierConfirm.nip29.remove.theyLoseTheirAdminOr',
      defaultMessage: 'They lose their admin or moderator powers and become a regular member.',
    },
    theirMembershipAndMessagesAre: {
      id: 'memberTierConfirm.nip29.remove.theirMembershipAndMessagesAre',
      defaultMessage: 'Their membership and messages are unaffected.',
    },
  }),
} as const;

const ICONS = { admin: ShieldPlus, moderator: Shield, demote: Shield, remove: ShieldMinus } as const;

/** What somebody reads before they change a person's place in the staff of a community, or of a relay's group. */
export function memberTierConfirmation(place: 'tavrine' | 'nip29', change: TierChange): ModerationConfirmation {
  const { title, confirmLabel, ...consequences } = (place === 'tavrine' ? COMMUNITY_TEXTS : GROUP_TEXTS)[change];
  return {
    title: translate(title),
    icon: ICONS[change],
    confirmLabel: translate(confirmLabel),
    consequences: Object.values(consequences).map((text) => translate(text)),
  };
}
