import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

/** Reasons for refusing changes to roles, permissions or categories. */
const TEXTS = messageDescriptorMap({
  banned: { id: 'rankedWrites.banned', defaultMessage: 'You are banned from this community.' },
  needsManageRoles: {
    id: 'rankedWrites.needsManageRoles',
    defaultMessage: 'Managing roles needs the Manage roles permission.',
  },
  legacyRoster: { id: 'rankedWrites.legacyRoster', defaultMessage: 'This community still uses the legacy roles.' },
  unreadable: {
    id: 'rankedWrites.unreadable',
    defaultMessage: "The community's roles couldn't be read; try again.",
  },
  headUnserved: {
    id: 'rankedWrites.headUnserved',
    defaultMessage: "Couldn't load how it is now. Try again in a moment.",
  },
  roleNeedsName: { id: 'rankedWrites.roleNeedsName', defaultMessage: 'A role needs a name.' },
  nameTooLong: { id: 'rankedWrites.nameTooLong', defaultMessage: 'A name is at most 64 bytes.' },
  bitsNotHeld: {
    id: 'rankedWrites.bitsNotHeld',
    defaultMessage: "You can't give a role permissions you don't hold.",
  },
  tooManyRoles: { id: 'rankedWrites.tooManyRoles', defaultMessage: 'A community holds at most {max} roles.' },
  noRoomBeneath: {
    id: 'rankedWrites.noRoomBeneath',
    defaultMessage: "There's no room beneath your role for a new one; reorder the roles first.",
  },
  roleAbove: { id: 'rankedWrites.roleAbove', defaultMessage: 'You can only edit roles beneath your own.' },
  moveAbove: {
    id: 'rankedWrites.moveAbove',
    defaultMessage: 'You can only move roles beneath your own, to a place beneath your own.',
  },
  scopeFixed: {
    id: 'rankedWrites.scopeFixed',
    defaultMessage: "A role's channel can't be changed once it's created.",
  },
  ownerStanding: {
    id: 'rankedWrites.ownerStanding',
    defaultMessage: "The owner's standing isn't granted by roles.",
  },
  memberAbove: {
    id: 'rankedWrites.memberAbove',
    defaultMessage: 'You can only change the roles of members beneath you.',
  },
  endsBan: {
    id: 'rankedWrites.endsBan',
    defaultMessage:
      'This change of roles would end a ban. Only members who may both manage roles and ban members can make it.',
  },
  noSuchRole: { id: 'rankedWrites.noSuchRole', defaultMessage: 'No such role.' },
  cantGrant: {
    id: 'rankedWrites.cantGrant',
    defaultMessage: "You can't grant “{role}”: it isn't beneath your own role.",
  },
  cantRemove: {
    id: 'rankedWrites.cantRemove',
    defaultMessage: "You can't remove “{role}”: it isn't beneath your own role.",
  },
  tooManyMemberRoles: {
    id: 'rankedWrites.tooManyMemberRoles',
    defaultMessage: 'A member holds at most {max} roles.',
  },
  createAbove: { id: 'rankedWrites.createAbove', defaultMessage: 'You can only create roles beneath your own.' },
  noRoomBetween: {
    id: 'rankedWrites.noRoomBetween',
    defaultMessage: 'No room between those roles; move a neighbour first.',
  },
  noRoomBottom: {
    id: 'rankedWrites.noRoomBottom',
    defaultMessage: 'No room left at the bottom; reorder the roles first.',
  },
  moveBits: {
    id: 'rankedWrites.moveBits',
    defaultMessage: "You can't move “{role}”: it has permissions you don't hold.",
  },
  moveOrphans: {
    id: 'rankedWrites.moveOrphans',
    defaultMessage: "Moving “{role}” there would take it from members you can't give it to.",
  },
  deleteAbove: { id: 'rankedWrites.deleteAbove', defaultMessage: 'You can only delete roles beneath your own.' },
  everyoneBits: {
    id: 'rankedWrites.everyoneBits',
    defaultMessage: "You can't give everyone permissions you don't hold.",
  },
  ownerEverywhere: {
    id: 'rankedWrites.ownerEverywhere',
    defaultMessage: 'The owner holds every permission everywhere.',
  },
  notOverwritable: {
    id: 'rankedWrites.notOverwritable',
    defaultMessage: 'Only channel permissions can be set per channel.',
  },
  noSuchScope: { id: 'rankedWrites.noSuchScope', defaultMessage: 'No such channel or category.' },
  unkeyedPrivate: {
    id: 'rankedWrites.unkeyedPrivate',
    defaultMessage: 'You can only change who reads a private channel you can read.',
  },
  overwriteBits: {
    id: 'rankedWrites.overwriteBits',
    defaultMessage: 'You can only set permissions you hold, for roles and members beneath you.',
  },
  noSuchChannel: { id: 'rankedWrites.noSuchChannel', defaultMessage: 'No such channel.' },
  noSuchCategory: { id: 'rankedWrites.noSuchCategory', defaultMessage: 'No such category.' },
  syncSwaps: {
    id: 'rankedWrites.syncSwaps',
    defaultMessage: "Syncing swaps permissions you can't set; ask someone who can.",
  },
  needsManageChannels: {
    id: 'rankedWrites.needsManageChannels',
    defaultMessage: 'Managing channels needs the Manage channels permission.',
  },
  tooManyCategories: {
    id: 'rankedWrites.tooManyCategories',
    defaultMessage: 'A community holds at most {max} categories.',
  },
  categoryNeedsName: { id: 'rankedWrites.categoryNeedsName', defaultMessage: 'A category needs a name.' },
  noRoomCategory: { id: 'rankedWrites.noRoomCategory', defaultMessage: 'No room for another category.' },
  noRoomBetweenCategories: {
    id: 'rankedWrites.noRoomBetweenCategories',
    defaultMessage: 'No room between those categories.',
  },
  ownerSwitches: {
    id: 'rankedWrites.ownerSwitches',
    defaultMessage: 'Only the owner moves a community to ranked roles.',
  },
  alreadyRanked: { id: 'rankedWrites.alreadyRanked', defaultMessage: 'This community already uses ranked roles.' },
  tooManyChannelsToSwitch: {
    id: 'rankedWrites.tooManyChannelsToSwitch',
    defaultMessage: 'A community moves to ranked roles with at most {max} channels.',
  },
  tooManyToCarry: { id: 'rankedWrites.tooManyToCarry', defaultMessage: 'Too many roles to carry across.' },
});

/** An error with a message for the user. */
export const refusal = (
  reason: keyof typeof TEXTS,
  values?: { readonly max?: number; readonly role?: string },
): Error => new Error(translate(TEXTS[reason], values));
