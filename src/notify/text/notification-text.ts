// Builds the text of a notification from a message.
import { isWebxdcMime, mimeFromExtension } from '#src/core/media/file-types.ts';
import { MEDIA_EXTENSIONS } from '#src/core/media/media-url-patterns.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { distinctName } from '#src/core/profiles/distinct-name.ts';
import { truncateNotificationText, type NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { translate } from '#src/i18n/translate.ts';
import { NOTIFICATION_MESSAGES } from './notification-messages.ts';

export const NOTIFICATION_ICON = '/favicon.png';
export const NOTIFICATION_BADGE = '/badge-96.png';

const FILE_MESSAGE_KIND = 15;
/** Notifications don't show more than the beginning of longer texts. */
const READ_LENGTH = 4_000;

/**
 * The first alternative matches media files. An extension elsewhere in a URL, as `.weba` in `my.webapp.example`,
 * doesn't count. The second one matches other URLs as a whole, so that no media file is found inside them.
 */
const MEDIA_URL_PATTERN = new RegExp(
  String.raw`\s?(?:https?:\/\/\S+?\.(${MEDIA_EXTENSIONS})(?:[?#]\S*)?(?!\S)|https?:\/\/\S+)`,
  'gi',
);
const NOSTR_MENTION_PATTERN = /(?<![^\s([{<"'])nostr:(n(?:pub|profile)1[02-9ac-hj-np-z]+)/gi;

export interface NotificationMessageData extends Pick<NotifyCandidate, 'plane' | 'kind' | 'mention' | 'imetaMime'> {
  readonly content: string;
  readonly authorName: string;
  readonly authorAvatar?: string | undefined;
  /** Undefined in a conversation with one person. */
  readonly roomTitle?: string | undefined;
  readonly roomImage?: string | undefined;
  readonly reaction: boolean;
  readonly threadReply: boolean;
  /** By public key. */
  readonly mentionNames?: ReadonlyMap<string, string>;
}

export interface NotificationContent {
  readonly title: string;
  readonly body: string;
  readonly icon: string;
  readonly badge: string;
}

/** `lines`: the newest messages of the room, including this one. */
export function buildNotification(data: NotificationMessageData, lines: readonly string[]): NotificationContent {
  const { authorAvatar, authorName, roomImage, roomTitle } = data;
  return {
    title: isFromOnePerson(data) ? authorName : roomTitle || translate(NOTIFICATION_MESSAGES.chat),
    body: lines.length > 0 ? lines.join('\n') : notificationLine(data),
    icon: roomImage || authorAvatar || NOTIFICATION_ICON,
    badge: NOTIFICATION_BADGE,
  };
}

const isFromOnePerson = ({ plane, roomTitle }: NotificationMessageData): boolean => plane === 'dm' && !roomTitle;

/** In rooms with several authors, the line begins with the author's name. */
export function notificationLine(data: NotificationMessageData): string {
  const text = notificationBody(data);
  return isFromOnePerson(data) ? text : translate(NOTIFICATION_MESSAGES.attributed, { name: data.authorName, text });
}

export function notificationBody(data: NotificationMessageData): string {
  const { content, kind, mention, mentionNames, reaction, threadReply } = data;
  if (reaction) return translate(NOTIFICATION_MESSAGES.reacted, { emoji: reactionEmojiText(content) });
  // The content of a file message is just the file's URL.
  const words =
    kind === FILE_MESSAGE_KIND ? '' : truncateNotificationText(notificationPreviewText(content, mentionNames));
  const inThread = words && threadReply;
  const text = inThread
    ? translate(NOTIFICATION_MESSAGES.repliedInThreadWith, { text: words })
    : words || wordlessBody(data);
  return mention && !isFromOnePerson(data) ? translate(NOTIFICATION_MESSAGES.mentionedYou, { text }) : text;
}

function wordlessBody(data: NotificationMessageData): string {
  const { content, imetaMime, kind, threadReply } = data;
  const media = mediaKindOf(imetaMime, content);
  if (media) return translate(NOTIFICATION_MESSAGES.sentMedia, { kind: media });
  if (kind === FILE_MESSAGE_KIND || imetaMime) return translate(NOTIFICATION_MESSAGES.sentFile);
  if (threadReply) return translate(NOTIFICATION_MESSAGES.repliedInThread);
  return translate(isFromOnePerson(data) ? NOTIFICATION_MESSAGES.sentDirectMessage : NOTIFICATION_MESSAGES.sentMessage);
}

/**
 * Returns the text on one line, without media URLs and with names for mentioned people. Line breaks could make it look
 * like messages of several people.
 */
export const notificationPreviewText = (text: string, names?: ReadonlyMap<string, string>): string =>
  text
    .slice(0, READ_LENGTH)
    .replace(/\s+/g, ' ')
    .replace(MEDIA_URL_PATTERN, (url, extension?: string) => (extension ? '' : url))
    .replace(NOSTR_MENTION_PATTERN, (mention, id: string) => {
      const pubkey = mentionedPubkey(id) ?? '';
      const name = names?.get(pubkey);
      return name ? `@${distinctName(pubkey, name)}` : mention;
    })
    .trim();

/** Returns distinct public keys. */
export const extractNostrMentions = (text: string): string[] => [
  ...new Set(
    [...text.slice(0, READ_LENGTH).matchAll(NOSTR_MENTION_PATTERN)].flatMap(([, id]) => mentionedPubkey(id) ?? []),
  ),
];

function mentionedPubkey(id = ''): string | undefined {
  const found = parseNostrId(id.toLowerCase());
  return found?.kind === 'profile' ? found.pubkey : undefined;
}

type MediaKind = 'gif' | 'image' | 'video' | 'voice' | 'game';

/** By the declared type, or else the first media URL in the text. */
function mediaKindOf(mime: string | undefined, content: string): MediaKind | undefined {
  const declared = mime && kindOfMime(mime.toLowerCase());
  if (declared) return declared;
  for (const [, extension] of content.slice(0, READ_LENGTH).matchAll(MEDIA_URL_PATTERN)) {
    if (extension) return kindOfMime(mimeFromExtension(extension.toLowerCase()));
  }
  return undefined;
}

function kindOfMime(mime: string): MediaKind | undefined {
  if (mime === 'image/gif') return 'gif';
  if (mime.startsWith('image/')) return 'image';
  if (mime.startsWith('video/')) return 'video';
  if (mime.startsWith('audio/')) return 'voice';
  return isWebxdcMime(mime) ? 'game' : undefined;
}

function reactionEmojiText(content: string): string {
  const text = content.trim();
  if (!text || text === '+') return '👍';
  if (text === '-') return '👎';
  return /^:([^:\s]+):$/.exec(text)?.[1] ?? text;
}
