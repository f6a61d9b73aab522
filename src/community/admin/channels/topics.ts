import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { TOPIC_MAX_BYTES } from '#src/community/protocol/editions/channel-metadata.ts';
import { isAtMostBytes } from '#src/community/protocol/roster/content-values.ts';
import { parseTopicMeta, type TopicDetails } from '#src/community/protocol/rules/topic-metadata.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { channelViewOf } from '#src/community/sync/channels/legacy-placement.ts';

const TEXTS = messageDescriptorMap({
  invalidParent: {
    id: 'topics.invalidParent',
    defaultMessage: "Choose an existing topic outside this topic's descendants.",
  },
  descriptionTooLong: {
    id: 'topics.descriptionTooLong',
    defaultMessage: 'Description must fit within 1024 UTF-8 bytes.',
  },
});

/**
 * `channelId`: omit it for a new topic. `readable`: channels that the user can read, since the parents of private ones
 * are encrypted.
 */
export function isValidTopicParent(
  channelId: ChannelId | undefined,
  parentId: ChannelId | undefined,
  channels: ControlState['channels'],
  readable: readonly CommunityChannel[],
): boolean {
  if (parentId === MAIN_CHANNEL_ID) return false;
  const passed = new Set([channelId]);
  for (let above = parentId; above;) {
    const topic = channels.get(above);
    const opened = readable.find(({ idHex }) => idHex === above);
    const view = opened?.view ?? (topic && channelViewOf(topic.metadata));
    if (passed.has(above) || !topic || topic.deleted || view === 'voice') return false;
    passed.add(above);
    above = parseTopicMeta(opened ?? topic.metadata).parentId;
  }
  return true;
}

export function requireTopicParent(
  community: Community,
  state: ControlState,
  channelId: ChannelId | undefined,
  parentId: ChannelId | undefined,
): void {
  const readable = buildCommunityChannelList(community, state);
  if (!isValidTopicParent(channelId, parentId, state.channels, readable))
    throw new Error(translate(TEXTS.invalidParent));
}

export function requireShortDescription({ description = '' }: TopicDetails): void {
  if (!isAtMostBytes(description.trim(), TOPIC_MAX_BYTES)) throw new Error(translate(TEXTS.descriptionTooLong));
}
