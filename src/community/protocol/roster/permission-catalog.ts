import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { PERMISSIONS } from './permissions.ts';

export interface PermissionCatalogEntry {
  readonly bit: bigint;
  /** Only offered in communities with ranked roles. */
  readonly rankedRoles?: true;
  readonly label: MessageDescriptor;
  readonly hint: MessageDescriptor;
}

/** The permissions in the role editor, in the order shown. */
export const PERMISSION_CATALOG: readonly PermissionCatalogEntry[] = [
  {
    bit: PERMISSIONS.MANAGE_ROLES,
    label: { id: 'tavrineRoles.permission.manageRoles.label', defaultMessage: 'Manage roles' },
    hint: {
      id: 'tavrineRoles.permission.manageRoles.hint',
      defaultMessage: 'Create roles and assign them to members.',
    },
  },
  {
    bit: PERMISSIONS.MANAGE_CHANNELS,
    label: { id: 'tavrineRoles.permission.manageChannels.label', defaultMessage: 'Manage channels' },
    hint: { id: 'tavrineRoles.permission.manageChannels.hint', defaultMessage: 'Create, rename, and delete channels.' },
  },
  {
    bit: PERMISSIONS.MANAGE_METADATA,
    label: { id: 'tavrineRoles.permission.manageCommunity.label', defaultMessage: 'Manage community' },
    hint: {
      id: 'tavrineRoles.permission.manageCommunity.hint',
      defaultMessage: 'Edit name, description, logo, banner.',
    },
  },
  {
    bit: PERMISSIONS.KICK,
    label: { id: 'tavrineRoles.permission.kickMembers.label', defaultMessage: 'Kick members' },
    hint: {
      id: 'tavrineRoles.permission.kickMembers.hint',
      defaultMessage: 'Remove members (they can rejoin via invite).',
    },
  },
  {
    bit: PERMISSIONS.BAN,
    label: { id: 'tavrineRoles.permission.banMembers.label', defaultMessage: 'Ban members' },
    hint: {
      id: 'tavrineRoles.permission.banMembers.hint',
      defaultMessage: 'Ban members and lock them out.',
    },
  },
  {
    bit: PERMISSIONS.MANAGE_MESSAGES,
    label: { id: 'tavrineRoles.permission.manageMessages.label', defaultMessage: 'Manage messages' },
    hint: { id: 'tavrineRoles.permission.manageMessages.hint', defaultMessage: "Hide other members' messages." },
  },
  {
    bit: PERMISSIONS.PIN_MESSAGES,
    label: { id: 'tavrineRoles.permission.pinMessages.label', defaultMessage: 'Pin messages' },
    hint: {
      id: 'tavrineRoles.permission.pinMessages.hint',
      defaultMessage: 'Pin messages so everyone sees them, including members who join later.',
    },
  },
  {
    bit: PERMISSIONS.CREATE_INVITE,
    label: { id: 'tavrineRoles.permission.createInvites.label', defaultMessage: 'Create invites' },
    hint: { id: 'tavrineRoles.permission.createInvites.hint', defaultMessage: 'Create links that let anyone join.' },
  },
  {
    bit: PERMISSIONS.MENTION_EVERYONE,
    label: { id: 'tavrineRoles.permission.mentionEveryone.label', defaultMessage: 'Mention everyone' },
    hint: { id: 'tavrineRoles.permission.mentionEveryone.hint', defaultMessage: 'Use @everyone.' },
  },
  {
    bit: PERMISSIONS.VIEW_CHANNEL,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.viewChannels.label', defaultMessage: 'View channels' },
    hint: { id: 'tavrineRoles.permission.viewChannels.hint', defaultMessage: 'See channels and read their messages.' },
  },
  {
    bit: PERMISSIONS.SEND_MESSAGES,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.sendMessages.label', defaultMessage: 'Send messages' },
    hint: { id: 'tavrineRoles.permission.sendMessages.hint', defaultMessage: 'Post in channels.' },
  },
  {
    bit: PERMISSIONS.SEND_IN_THREADS,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.sendInThreads.label', defaultMessage: 'Reply in threads' },
    hint: { id: 'tavrineRoles.permission.sendInThreads.hint', defaultMessage: 'Post replies in threads.' },
  },
  {
    bit: PERMISSIONS.ATTACH_FILES,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.attachFiles.label', defaultMessage: 'Attach files' },
    hint: { id: 'tavrineRoles.permission.attachFiles.hint', defaultMessage: 'Upload images and files.' },
  },
  {
    bit: PERMISSIONS.ADD_REACTIONS,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.addReactions.label', defaultMessage: 'Add reactions' },
    hint: { id: 'tavrineRoles.permission.addReactions.hint', defaultMessage: 'React to messages.' },
  },
  {
    bit: PERMISSIONS.READ_MESSAGE_HISTORY,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.readHistory.label', defaultMessage: 'Read message history' },
    hint: {
      id: 'tavrineRoles.permission.readHistory.hint',
      defaultMessage: 'Read what was posted before they joined a channel.',
    },
  },
  {
    bit: PERMISSIONS.CONNECT,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.connect.label', defaultMessage: 'Join calls' },
    hint: { id: 'tavrineRoles.permission.connect.hint', defaultMessage: "Join a channel's call." },
  },
  {
    bit: PERMISSIONS.SPEAK,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.speak.label', defaultMessage: 'Speak' },
    hint: { id: 'tavrineRoles.permission.speak.hint', defaultMessage: 'Be heard in calls.' },
  },
  {
    bit: PERMISSIONS.VIDEO,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.video.label', defaultMessage: 'Video' },
    hint: { id: 'tavrineRoles.permission.video.hint', defaultMessage: 'Share a camera or screen in calls.' },
  },
  {
    bit: PERMISSIONS.PRIORITY_SPEAKER,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.prioritySpeaker.label', defaultMessage: 'Priority speaker' },
    hint: { id: 'tavrineRoles.permission.prioritySpeaker.hint', defaultMessage: 'Be heard over others in calls.' },
  },
  {
    bit: PERMISSIONS.MUTE_MEMBERS,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.muteMembers.label', defaultMessage: 'Mute members' },
    hint: { id: 'tavrineRoles.permission.muteMembers.hint', defaultMessage: 'Mute other members in calls.' },
  },
  {
    bit: PERMISSIONS.DEAFEN_MEMBERS,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.deafenMembers.label', defaultMessage: 'Deafen members' },
    hint: { id: 'tavrineRoles.permission.deafenMembers.hint', defaultMessage: 'Deafen other members in calls.' },
  },
  {
    bit: PERMISSIONS.MOVE_MEMBERS,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.moveMembers.label', defaultMessage: 'Move members' },
    hint: { id: 'tavrineRoles.permission.moveMembers.hint', defaultMessage: 'Move or disconnect members from calls.' },
  },
  {
    bit: PERMISSIONS.MODERATE_MEMBERS,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.timeoutMembers.label', defaultMessage: 'Time out members' },
    hint: { id: 'tavrineRoles.permission.timeoutMembers.hint', defaultMessage: 'Silence members for a while.' },
  },
  {
    bit: PERMISSIONS.MANAGE_NICKNAMES,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.manageNicknames.label', defaultMessage: 'Manage nicknames' },
    hint: { id: 'tavrineRoles.permission.manageNicknames.hint', defaultMessage: "Change other members' nicknames." },
  },
  {
    bit: PERMISSIONS.CHANGE_NICKNAME,
    rankedRoles: true,
    label: { id: 'tavrineRoles.permission.changeNickname.label', defaultMessage: 'Change nickname' },
    hint: { id: 'tavrineRoles.permission.changeNickname.hint', defaultMessage: 'Set their own nickname here.' },
  },
];
