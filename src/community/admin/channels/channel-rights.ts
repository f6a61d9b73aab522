// The permission checks before every change of a channel. Errors are messages for the user.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ControlState, FoldedChannel } from '#src/community/protocol/types.ts';

const TEXTS = messageDescriptorMap({
  banned: { id: 'rankedWrites.banned', defaultMessage: 'You are banned from this community.' },
  noPermission: {
    id: 'useCommunityActions.noManageChannelsPermission',
    defaultMessage: "You don't have permission to manage channels.",
  },
  notInFold: {
    id: 'useCommunityActions.channelNotInFold',
    defaultMessage: "This channel hasn't arrived here yet. Try again in a moment.",
  },
  deleted: { id: 'useCommunityActions.channelDeleted', defaultMessage: 'This channel was deleted.' },
});

/** `refusal`: message for users without the permission. */
export function requireChannelManager(
  { banned, ownerHex, roster }: ControlState,
  actor: Pubkey,
  refusal: MessageDescriptor = TEXTS.noPermission,
): void {
  if (actor === ownerHex) return;
  if (banned.has(actor)) throw new Error(translate(TEXTS.banned));
  if (!hasCommunityPermission(roster, actor, ownerHex, PERMISSIONS.MANAGE_CHANNELS)) {
    throw new Error(translate(refusal));
  }
}

export function requireChannel({ channels }: ControlState, channelId: ChannelId): FoldedChannel {
  const channel = channels.get(channelId);
  if (!channel) throw new Error(translate(TEXTS.notInFold));
  return channel;
}

export function requireLiveChannel(state: ControlState, channelId: ChannelId): FoldedChannel {
  const channel = requireChannel(state, channelId);
  if (channel.deleted) throw new Error(translate(TEXTS.deleted));
  return channel;
}
