// Changes to existing channels. Each of them rejects with a text for the user before anything is published.
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelKind } from '#src/core/contracts/channel-kinds.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { TOPIC_MAX_BYTES } from '#src/community/protocol/editions/channel-metadata.ts';
import { isAtMostBytes } from '#src/community/protocol/roster/content-values.ts';
import { applyTopicDetails, parseTopicMeta, type TopicDetails } from '#src/community/protocol/rules/topic-metadata.ts';
import type { ChannelMetadata } from '#src/community/protocol/types.ts';
import { withChannelView } from '#src/community/sync/channels/legacy-placement.ts';
import type { CommunityAccess } from '../community-access.ts';
import { channelNameOf } from './channel-name.ts';
import { requireChannel, requireChannelManager, requireLiveChannel } from './channel-rights.ts';
import { editChannel } from './edit-channel.ts';
import { requireShortDescription, requireTopicParent } from './topics.ts';

const TEXTS = messageDescriptorMap({
  topicTooLong: {
    id: 'useCommunityActions.topicTooLong',
    defaultMessage: 'A channel topic can be at most {max} bytes.',
  },
  viewNeedsPermission: {
    id: 'useCommunityActions.changeViewNeedsPermission',
    defaultMessage: 'Changing how a channel opens needs the Manage-channels permission.',
  },
  alreadyPublic: { id: 'useCommunityActions.alreadyPublic', defaultMessage: 'This channel is already public.' },
  publicNeedsPermission: {
    id: 'useCommunityActions.makePublicNeedsPermission',
    defaultMessage: 'Making a channel public needs the Manage-channels permission.',
  },
  mainChatRequired: {
    id: 'ostrel.mainChatRequired',
    defaultMessage: 'The main chat is always available and cannot be deleted.',
  },
});

interface OfChannel {
  readonly channelIdHex: ChannelId;
}

export async function renameChannel(
  access: CommunityAccess,
  { channelIdHex, name: text }: OfChannel & { readonly name: string },
): Promise<void> {
  const name = channelNameOf(text);
  await editChannel(access, channelIdHex, (state) => {
    requireLiveChannel(state, channelIdHex);
    return { metadata: (metadata) => ({ ...metadata, name }) };
  });
}

/** Fields that aren't given keep their values, and so do translations. */
export async function updateTopic(
  access: CommunityAccess,
  { channelIdHex, details, name: text }: OfChannel & { readonly name?: string; readonly details: TopicDetails },
): Promise<void> {
  const name = text === undefined ? undefined : channelNameOf(text);
  requireShortDescription(details);
  await editChannel(access, channelIdHex, (state) => {
    requireLiveChannel(state, channelIdHex);
    if ('parentId' in details) requireTopicParent(access.community, state, channelIdHex, details.parentId);
    return {
      metadata(metadata) {
        const { descriptions, names } = parseTopicMeta(metadata);
        return applyTopicDetails(
          { ...metadata, ...(name !== undefined && { name }) },
          {
            ...details,
            names: { ...names, ...details.names },
            descriptions: { ...descriptions, ...details.descriptions },
          },
        );
      },
    };
  });
}

export async function setChannelTopic(
  access: CommunityAccess,
  { channelIdHex, topic: text }: OfChannel & { readonly topic: string },
): Promise<void> {
  const topic = text.trim();
  if (!isAtMostBytes(topic, TOPIC_MAX_BYTES)) throw new Error(translate(TEXTS.topicTooLong, { max: TOPIC_MAX_BYTES }));
  await editChannel(access, channelIdHex, (state) => {
    requireLiveChannel(state, channelIdHex);
    return { metadata: (metadata) => withTopic(metadata, topic) };
  });
}

function withTopic(metadata: ChannelMetadata, topic: string): ChannelMetadata {
  const { topic: _, ...rest } = metadata;
  return { ...(rest as ChannelMetadata), ...(topic && { topic }) };
}

export async function setChannelView(
  access: CommunityAccess,
  { channelIdHex, view }: OfChannel & { readonly view: ChannelKind },
): Promise<void> {
  await editChannel(access, channelIdHex, (state) => {
    requireLiveChannel(state, channelIdHex);
    requireChannelManager(state, access.user.pubkey, TEXTS.viewNeedsPermission);
    return { metadata: (metadata) => withChannelView(metadata, view) };
  });
}

/**
 * Makes a private channel readable for all members. What was written while it was private can still only be read by
 * those who have its key.
 */
export async function publiciseChannel(access: CommunityAccess, { channelIdHex }: OfChannel): Promise<void> {
  await editChannel(access, channelIdHex, (state) => {
    if (!requireChannel(state, channelIdHex).isPrivate) throw new Error(translate(TEXTS.alreadyPublic));
    requireLiveChannel(state, channelIdHex);
    requireChannelManager(state, access.user.pubkey, TEXTS.publicNeedsPermission);
    return { outcome: 'public' };
  });
}

/** Also deletes a channel of which only a key is known, left behind by a creation that was interrupted. */
export async function deleteChannel(access: CommunityAccess, { channelIdHex }: OfChannel): Promise<void> {
  if (channelIdHex === MAIN_CHANNEL_ID) throw new Error(translate(TEXTS.mainChatRequired));
  await editChannel(access, channelIdHex, () => ({ outcome: 'deleted' }));
}
