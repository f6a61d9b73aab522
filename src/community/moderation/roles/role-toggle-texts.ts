import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

/** Feedback after assigning or removing a role. */
export const ROLE_TOGGLE_TEXTS = messageDescriptorMap({
  granted: { id: 'tavrinePage.roles.granted', defaultMessage: 'Role granted' },
  removed: { id: 'tavrinePage.roles.removed', defaultMessage: 'Role removed' },
  changeFailed: { id: 'tavrinePage.roles.changeFailed', defaultMessage: "Couldn't change roles" },
  limitReached: { id: 'tavrinePage.roles.limitReached', defaultMessage: 'Role limit reached' },
  limitDescription: {
    id: 'tavrinePage.roles.limitDescription',
    defaultMessage: 'A member holds at most {max} roles.',
  },
  sent: { id: 'tavrinePage.keys.sent', defaultMessage: 'Channel keys sent' },
  sentDescription: {
    id: 'tavrinePage.keys.sentDescription',
    defaultMessage: 'The member received {count, plural, one {# private channel key} other {# private channel keys}}.',
  },
  sendFailed: { id: 'tavrinePage.keys.sendFailed', defaultMessage: "Couldn't send the channel keys" },
  sendFailedDetail: {
    id: 'tavrinePage.keys.sendFailedDetail',
    defaultMessage:
      'The role was granted, but delivering its private channel keys failed: {error} Toggle the role off and on to retry.',
  },
  sendFailedDescription: {
    id: 'tavrinePage.keys.sendFailedDescription',
    defaultMessage:
      'The role was granted, but delivering its private channel keys failed. Toggle the role off and on to retry.',
  },
  someUnsent: { id: 'tavrinePage.keys.someUnsent', defaultMessage: "Some channel keys weren't sent" },
  someUnsentDescription: {
    id: 'tavrinePage.keys.someUnsentDescription',
    defaultMessage:
      "You don't hold the key to {channels}, so a member who does has to share it before they can read {count, plural, one {that channel} other {those channels}}.",
  },
  notRevoked: { id: 'tavrinePage.keys.notRevoked', defaultMessage: 'Channel access not revoked' },
  notRevokedDescription: {
    id: 'tavrinePage.keys.notRevokedDescription',
    defaultMessage: "You don't hold the key to {channels}, so they keep reading until a member who does changes it.",
  },
  notRotated: { id: 'tavrinePage.keys.notRotated', defaultMessage: 'Channel keys not changed' },
  notRotatedDescription: {
    id: 'tavrinePage.keys.notRotatedDescription',
    defaultMessage:
      'They lost access to a private channel, but changing its key needs the Manage channels permission. Ask an admin to change it.',
  },
  rotationFailed: { id: 'tavrinePage.keys.rotationFailed', defaultMessage: "Couldn't change the channel's key" },
  rotationFailedDetail: {
    id: 'tavrinePage.keys.rotationFailedDetail',
    defaultMessage: 'They may still read #{channel} until it succeeds: {error}',
  },
  rotationFailedDescription: {
    id: 'tavrinePage.keys.rotationFailedDescription',
    defaultMessage: 'They may still read #{channel} until it succeeds.',
  },
});
