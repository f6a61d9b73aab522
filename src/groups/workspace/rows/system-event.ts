// Converts the notices of a workspace server to texts.
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { DAY, HOUR, MINUTE } from '#src/core/time-format.ts';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { withoutDirectionOverrides } from '#src/chat/render/text/direction-overrides.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { parseVelkSystemEvent, type VelkSystemEvent } from '../../model/velk-channels.ts';

const MESSAGES = messageDescriptorMap({
  systemEvent: { id: 'velkRows.systemEvent', defaultMessage: 'System event' },
  memberJoined: { id: 'velkRows.memberJoined', defaultMessage: '{name} joined the channel' },
  memberLeft: { id: 'velkRows.memberLeft', defaultMessage: '{name} left the channel' },
  channelCreated: { id: 'velkRows.channelCreated', defaultMessage: '{name} created the channel' },
  channelDeleted: { id: 'velkRows.channelDeleted', defaultMessage: '{name} deleted the channel' },
  channelArchived: { id: 'velkRows.channelArchived', defaultMessage: '{name} archived the channel' },
  channelUnarchived: { id: 'velkRows.channelUnarchived', defaultMessage: '{name} unarchived the channel' },
  autoArchived: { id: 'velkRows.autoArchived', defaultMessage: 'Channel auto-archived after inactivity' },
  topicSet: { id: 'velkRows.topicSet', defaultMessage: '{name} set the topic: “{topic}”' },
  topicChanged: { id: 'velkRows.topicChanged', defaultMessage: '{name} set the topic' },
  purposeChanged: { id: 'velkRows.purposeChanged', defaultMessage: '{name} updated the channel purpose' },
  visibilityChanged: {
    id: 'velkRows.visibilityChanged',
    defaultMessage: '{name} made the channel {visibility, select, private {private} other {public}}',
  },
  ttlSet: { id: 'velkRows.ttlSet', defaultMessage: '{name} set messages to expire after {duration}' },
  ttlDisabled: { id: 'velkRows.ttlDisabled', defaultMessage: '{name} disabled message expiry' },
  messageDeleted: { id: 'velkRows.messageDeleted', defaultMessage: '{name} deleted a message' },
  dmCreated: { id: 'velkRows.dmCreated', defaultMessage: 'Conversation started' },
});
const MAX_TOPIC_CHARS = 300;
const MAX_TYPE_CHARS = 60;

export interface SystemNotice {
  /** A plain string for notices that this app has no message for. */
  readonly text: MessageDescriptor | string;
  /** The user to show as `{name}`. */
  readonly person?: Pubkey | undefined;
  readonly values?: Readonly<Record<string, string>>;
}

const UNKNOWN: SystemNotice = { text: MESSAGES.systemEvent };

/**
 * Anyone can write such events. A notice about another user is only accepted from the server, which signs with
 * `serverPubkey`. Until that key is known, all notices are accepted.
 */
export function describeSystemEvent(event: TimelineMessage, serverPubkey: string | undefined): SystemNotice {
  const parsed = parseVelkSystemEvent(event);
  if (!parsed) return UNKNOWN;
  const notice = noticeOf(parsed);
  const isFromServer = serverPubkey === undefined || event.pubkey === serverPubkey;
  return isFromServer || event.pubkey === notice.person ? notice : UNKNOWN;
}

function noticeOf({ actor, target, topic, ttlSeconds, type, visibility }: VelkSystemEvent): SystemNotice {
  const person = parsePubkey(actor);
  switch (type) {
    case 'member_joined':
      return { text: MESSAGES.memberJoined, person: parsePubkey(target) ?? person };
    case 'member_left':
      return { text: MESSAGES.memberLeft, person: parsePubkey(target) ?? person };
    case 'channel_created':
      return { text: MESSAGES.channelCreated, person };
    case 'channel_deleted':
      return { text: MESSAGES.channelDeleted, person };
    case 'channel_archived':
      return { text: MESSAGES.channelArchived, person };
    case 'channel_unarchived':
      return { text: MESSAGES.channelUnarchived, person };
    case 'channel_auto_archived':
      return { text: MESSAGES.autoArchived };
    case 'topic_changed':
      return topic
        ? { text: MESSAGES.topicSet, person, values: { topic: shorten(topic, MAX_TOPIC_CHARS) } }
        : { text: MESSAGES.topicChanged, person };
    case 'purpose_changed':
      return { text: MESSAGES.purposeChanged, person };
    case 'visibility_changed':
      return {
        text: MESSAGES.visibilityChanged,
        person,
        values: { visibility: visibility === 'private' ? 'private' : 'public' },
      };
    case 'ttl_changed':
      return ttlSeconds
        ? { text: MESSAGES.ttlSet, person, values: { duration: formatTtl(ttlSeconds) } }
        : { text: MESSAGES.ttlDisabled, person };
    case 'message_deleted':
      return { text: MESSAGES.messageDeleted, person };
    case 'dm_created':
      return { text: MESSAGES.dmCreated };
    default:
      return { text: shorten(type.replaceAll('_', ' '), MAX_TYPE_CHARS) };
  }
}

/** In the largest unit that divides it without remainder: "1d", "90m". */
function formatTtl(seconds: number): string {
  if (seconds % DAY === 0) return `${seconds / DAY}d`;
  if (seconds % HOUR === 0) return `${seconds / HOUR}h`;
  return seconds % MINUTE === 0 ? `${seconds / MINUTE}m` : `${seconds}s`;
}

/**
 * Puts a text by others on a single line of at most `maxChars` characters, ending with an ellipsis if it was longer.
 */
export function shorten(text: string, maxChars: number): string {
  // Avoids processing the rest of a text that may fill a whole event.
  const line = withoutDirectionOverrides(text.slice(0, 8 * maxChars))
    .replaceAll(/\s+/g, ' ')
    .trim();
  return line.length > maxChars ? `${line.slice(0, maxChars - 1).replace(/[\uD800-\uDBFF]$/, '')}…` : line;
}
