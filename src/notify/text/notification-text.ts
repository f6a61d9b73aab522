// The words of a notification, from what is known of a message.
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
/** So much of a text can show; the rest of a long one is not worth looking at. */
const READ_LENGTH = 4_000;

/** The second half takes addresses of other things whole: `.weba` in `my.webapp.example` is no recording. */
const MEDIA_URL_PATTERN = new RegExp(
  String.raw`\s?(?:https?:\/\/\S+?\.(${MEDIA_EXTENSIONS})(?:[?#]\S*)?(?!\S)|https?:\/\/\S+)`,
  'gi',
);
const NOSTR_MENTION_PATTERN = /(?<![^\s([{<"'])nostr:(n(?:pub|profile)1[02-9ac-hj-np-z]+)/gi;

export interface NotificationMessageData extends Pick<NotifyCandidate, 'plane' | 'kind' | 'mention' | 'imetaMime'> {
  readonly content: string;
  readonly authorName: string;
  readonly authorAvatar?: string | undefined;
  /** Missing for a conversation with one person. */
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

/** `lines` are the newest of the room, this message's own among them. */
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

/** Where several people write, each line says who did. */
export function notificationLine(data: NotificationMessageData): string {
  const text = notificationBody(data);
  return isFromOnePerson(data) ? text : translate(NOTIFICATION_MESSAGES.attributed, { name: data.authorName, text });
}

export function notificationBody(data: NotificationMessageData): string {
  const { content, kind, mention, mentionNames, reaction, threadReply } = data;
  if (reaction) return translate(NOTIFICATION_MESSAGES.reacted, { emoji: reactionEmojiText(content) });
  // A message that is a file holds its address and nothing else.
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
 * A text in one line, without its media, and with names for the people it mentions. With lines of its own it could pass
 * for the messages of several people.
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

/** Whom a text mentions, each once. */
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

/** By its declared type, or by the first address of media in the text. */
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
