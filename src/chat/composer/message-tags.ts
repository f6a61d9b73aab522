// The tags of a new message. Their order is fixed: hosts and other clients rely on it.
import { mediaUrlsIn } from '#src/core/media/media-url-patterns.ts';
import { mimeFromExtension } from '#src/core/media/file-types.ts';
import { buildRoleMentionTags } from '#src/community/protocol/rules/role-mentions.ts';
import type { CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import { extractHashtags } from '#src/chat/render/text/hashtags.ts';
import { maskCodeSpans } from '#src/chat/render/text/markdown/inline-code.ts';
import type { ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { quoteTagsFor } from '../timeline/list/quotes/quote-tag.ts';
import type { MentionableRole } from './complete/mention-autocomplete.tsx';
import type { QuoteEmbed } from './quoted-references.ts';
import { mentionedPubkeys } from './text/model/mentions.ts';

export interface MessageTagsInput {
  readonly groupId: string;
  /** The relay of the group; "dm" for every other chat. */
  readonly relayUrl: string;
  /** Nothing of the message may lead to where others could read it. */
  readonly sealed: boolean;
  readonly me: string;
  readonly replyTo?: ReplyTarget | undefined;
  /** The events that the text points at, without those that the writer took out. */
  readonly quotes: readonly QuoteEmbed[];
  readonly emojis: readonly CustomEmoji[];
  readonly roles: readonly MentionableRole[];
  /** Those that the writer picked: a role's name alone mentions nobody. */
  readonly pickedRoleIds: ReadonlySet<string>;
}

export function buildMessageTags(content: string, input: MessageTagsInput): string[][] {
  const { groupId, me, relayUrl, replyTo, sealed } = input;
  const words = maskCodeSpans(content);
  const mentioned = mentionedPubkeys(words).filter((pubkey) => pubkey !== me);
  const tags = [
    ['h', groupId],
    ...extractHashtags(content).map((tag) => ['t', tag]),
    ...mentioned.map((pubkey) => ['p', pubkey]),
  ];
  if (replyTo) {
    tags.push(['q', replyTo.id, sealed ? '' : relayUrl, replyTo.pubkey], ...quoteTagsFor(replyTo));
    if (replyTo.pubkey !== me && !mentioned.some((pubkey) => pubkey === replyTo.pubkey))
      tags.push(['p', replyTo.pubkey]);
  }
  if (!sealed) tags.push(...input.quotes.map(quoteTag));
  tags.push(...emojiTagsForText(content, input.emojis));
  const media = new Map(mediaUrlsIn(words).map(({ extension, url }) => [url, mimeFromExtension(extension)]));
  for (const [url, mime] of media) tags.push(['imeta', `url ${url}`, `m ${mime}`]);
  return [...tags, ...buildRoleMentionTags(words, input.roles, input.pickedRoleIds)];
}

function quoteTag(quote: QuoteEmbed): string[] {
  if (quote.type === 'naddr') return ['q', `${quote.kind}:${quote.pubkey}:${quote.identifier}`];
  return ['q', quote.eventId, quote.relay ?? '', ...(quote.author ? [quote.author] : [])];
}

/** The pictures of the custom emoji that a text names, each once. */
export function emojiTagsForText(text: string, emojis: readonly CustomEmoji[]): string[][] {
  const urls = new Map(emojis.map(({ shortcode, url }) => [shortcode, url]));
  const used = new Set([...text.matchAll(/:([\w-]+)(?=:)/g)].map(([, shortcode = '']) => shortcode));
  return [...used].flatMap((shortcode) => {
    const url = urls.get(shortcode);
    return url ? [['emoji', shortcode, url]] : [];
  });
}
