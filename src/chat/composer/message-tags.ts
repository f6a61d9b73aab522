// Builds the tags of a new message. Their order is fixed, because hosts and other clients rely on it.
import { mediaUrlsIn } from '#src/core/media/media-url-patterns.ts';
import { mimeFromExtension } from '#src/core/media/file-types.ts';
import { imetaTagUrl } from '#src/core/profiles/imeta.ts';
import { buildRoleMentionTags } from '../timeline/fold/role-mention-tags.ts';
import type { CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import { extractHashtags } from '#src/chat/render/text/hashtags.ts';
import { maskCodeSpans } from '#src/chat/render/text/markdown/inline-code.ts';
import type { ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { quoteTagsFor } from '../timeline/list/quotes/quote-tag.ts';
import { carryMediaTags } from './carried-tags.ts';
import type { MentionableRole } from './complete/mention-autocomplete.tsx';
import type { QuoteEmbed } from './quoted-references.ts';
import { mentionedPubkeys } from './text/model/mentions.ts';

export interface MessageTagsInput {
  readonly groupId: string;
  /** A relay that has the answered message. */
  readonly relayUrl?: string | undefined;
  /** The message is encrypted: its tags must not reveal where it could be read. */
  readonly sealed: boolean;
  readonly me: string;
  readonly replyTo?: ReplyTarget | undefined;
  /** The events that the text refers to, without those whose preview the author has removed. */
  readonly quotes: readonly QuoteEmbed[];
  readonly emojis: readonly CustomEmoji[];
  /** The `imeta` tags of the attachments whose URLs are in the text, in the order in which they were attached. */
  readonly attachmentTags?: readonly string[][];
  /** Tags of a shared or forwarded text. */
  readonly carriedTags?: readonly string[][] | undefined;
  readonly roles: readonly MentionableRole[];
  /** The roles that the author selected. A role's name alone isn't a mention. */
  readonly pickedRoleIds: ReadonlySet<string>;
}

export function buildMessageTags(content: string, input: MessageTagsInput): string[][] {
  const { attachmentTags = [], carriedTags = [], emojis, groupId, me } = input;
  /** Mentions and links in code don't count. */
  const words = maskCodeSpans(content);
  const mentioned = mentionedPubkeys(words).filter((pubkey) => pubkey !== me);
  const emojiTags = emojiTagsForText(content, emojis);
  const carried = carryMediaTags(carriedTags, content, {
    urls: urlsOf(attachmentTags),
    shortcodes: emojiTags.map(([, shortcode = '']) => shortcode),
  });
  return [
    ['h', groupId],
    ...[...new Set(extractHashtags(words))].map((tag) => ['t', tag]),
    ...mentioned.map((pubkey) => ['p', pubkey]),
    ...replyTags(input, mentioned),
    ...(input.sealed ? [] : input.quotes.map(quoteTag)),
    ...emojiTags,
    ...attachmentTags,
    ...carried,
    ...mediaLinkTags(words, new Set([...urlsOf(attachmentTags), ...urlsOf(carried)])),
    ...buildRoleMentionTags(words, input.roles, input.pickedRoleIds),
  ];
}

function replyTags({ me, relayUrl, replyTo, sealed }: MessageTagsInput, mentioned: readonly string[]): string[][] {
  if (!replyTo) return [];
  const { id, pubkey } = replyTo;
  const isTagged = pubkey === me || mentioned.includes(pubkey);
  return [
    ['q', id, (!sealed && relayUrl) || '', pubkey],
    ...quoteTagsFor(replyTo),
    ...(isTagged ? [] : [['p', pubkey]]),
  ];
}

function quoteTag(quote: QuoteEmbed): string[] {
  if (quote.type === 'naddr') return ['q', `${quote.kind}:${quote.pubkey}:${quote.identifier}`];
  return ['q', quote.eventId, quote.relay ?? '', ...(quote.author ? [quote.author] : [])];
}

/** A tag for each custom emoji that the text uses. */
export function emojiTagsForText(text: string, emojis: readonly CustomEmoji[]): string[][] {
  const urls = new Map(emojis.map(({ shortcode, url }) => [shortcode, url]));
  return shortcodesIn(text).flatMap((shortcode) => {
    const url = urls.get(shortcode);
    return url ? [['emoji', shortcode, url]] : [];
  });
}

const shortcodesIn = (text: string): string[] => [
  ...new Set([...text.matchAll(/:([\w-]+)(?=:)/g)].map(([, shortcode = '']) => shortcode)),
];

/** Whether the text may use custom emoji that aren't in the list. Codes without letters are times of day. */
export const namesOtherEmoji = (text: string, emojis: readonly CustomEmoji[]): boolean =>
  shortcodesIn(text).some((code) => /[a-z]/i.test(code) && !emojis.some(({ shortcode }) => shortcode === code));

/** Tags for media that the text only links to. */
function mediaLinkTags(words: string, tagged: ReadonlySet<string>): string[][] {
  const linked = new Map(mediaUrlsIn(words).map(({ extension, url }) => [url, mimeFromExtension(extension)]));
  return [...linked].filter(([url]) => !tagged.has(url)).map(([url, mime]) => ['imeta', `url ${url}`, `m ${mime}`]);
}

const urlsOf = (tags: readonly string[][]): string[] => tags.flatMap((tag) => imetaTagUrl(tag) ?? []);
