import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { TOPIC_MAX_BYTES } from '#src/community/protocol/editions/channel-metadata.ts';
import { isAtMostBytes } from '#src/community/protocol/roster/content-values.ts';
import { parseTopicMeta, type TopicDetails } from '#src/community/protocol/rules/topic-metadata.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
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

/** `channelId`: absent for a topic that is still to be made. */
function isValidTopicParent(
  channelId: ChannelId | undefined,
  parentId: ChannelId | undefined,
  channels: ControlState['channels'],
): boolean {
  if (parentId === MAIN_CHANNEL_ID) return false;
  const passed = new Set([channelId]);
  for (let above = parentId; above;) {
    const topic = channels.get(above);
    if (passed.has(above) || !topic || topic.deleted || channelViewOf(topic.metadata) === 'voice') return false;
    passed.add(above);
    above = parseTopicMeta(topic.metadata).parentId;
  }
  return true;
}

export function requireTopicParent(
  { channels }: ControlState,
  channelId: ChannelId | undefined,
  parentId: ChannelId | undefined,
): void {
  if (!isValidTopicParent(channelId, parentId, channels)) throw new Error(translate(TEXTS.invalidParent));
}

export function requireShortDescription({ description = '' }: TopicDetails): void {
  if (!isAtMostBytes(description.trim(), TOPIC_MAX_BYTES)) throw new Error(translate(TEXTS.descriptionTooLong));
}

const moveSources = new Map<CommunityId, ReadonlySet<ChannelId>>();

/** The topics that still hold the originals of messages which are shown in others. @later topics */
export function setTopicMoveSources(communityId: CommunityId, topicIds: Iterable<ChannelId>): void {
  registerExitReset('topic moves', () => moveSources.clear());
  moveSources.set(communityId, new Set(topicIds));
}

export const isTopicMoveSource = (communityId: CommunityId, topicId: ChannelId): boolean =>
  moveSources.get(communityId)?.has(topicId) === true;
