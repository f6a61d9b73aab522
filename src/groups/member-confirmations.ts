// The texts of confirmations before changing a member of a group. The relay decides what each role may do.
import { Shield, ShieldMinus, ShieldPlus, UserMinus } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { confirmationOf } from '#src/chat/timeline/panels/moderation/confirmation-of.ts';
import type { ModerationConfirmation } from '#src/chat/timeline/panels/moderation/types.ts';

/**
 * The keys are the changes that can be confirmed, and `groupMemberConfirmation` takes its
 * parameter type from them. A set has a title, a button label and two sentences about the
 * consequences. `demote` leads from admin to moderator, while `remove` takes away either role and
 * leaves a regular member. `kick` is the one that ends the membership itself, so its text must not
 * promise, as that of `remove` does, that membership is unaffected. The sentences leave the exact
 * powers to the relay, because roles may mean different things on different servers.
 */
const TEXTS = {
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
  kick: messageDescriptorMap({
    title: { id: 'memberTierConfirm.nip29.kick.title', defaultMessage: 'remove from channel?' },
    confirmLabel: { id: 'memberTierConfirm.nip29.kick.confirmLabel', defaultMessage: 'Remove' },
    theyLeaveTheMemberList: {
      id: 'memberTierConfirm.nip29.kick.theyLeaveTheMemberList',
      defaultMessage: 'They leave the member list and can no longer post here.',
    },
    theyCanAskToJoin: {
      id: 'memberTierConfirm.nip29.kick.theyCanAskToJoin',
      defaultMessage: 'They can ask to join again unless the channel is closed.',
    },
  }),
} as const;

/**
 * Needs an entry for each key of `TEXTS`, since both are read with the same key. `demote` has the
 * icon of `moderator` because both changes end in that role. `remove` and `kick` differ here too:
 * a shield with a minus for the lost role, a person with a minus for the lost membership.
 */
const ICONS = { admin: ShieldPlus, moderator: Shield, demote: Shield, remove: ShieldMinus, kick: UserMinus } as const;

/**
 * Only puts the icon and the texts together, and changes nothing in the group. For example, 'kick'
 * gives `UserMinus` with the title 'remove from channel?' and the button 'Remove'. A change that
 * is added to `TEXTS` is accepted here at once, so it needs its icon at the same time.
 */
export const groupMemberConfirmation = (change: keyof typeof TEXTS): ModerationConfirmation =>
  confirmationOf(ICONS[change], TEXTS[change]);
