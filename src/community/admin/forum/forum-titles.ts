// A forum post is a message with a title in its "subject" tag.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { type Tags, tagValue } from '#src/core/nostr/tags.ts';
import { clipToBytes } from '#src/community/protocol/invites/clip-to-bytes.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';

const TEXTS = messageDescriptorMap({
  titleRequired: { id: 'tavrineForum.titleRequired', defaultMessage: 'A post needs a title.' },
  titleTooLong: { id: 'tavrineForum.titleTooLong', defaultMessage: 'Titles are limited to {max} bytes.' },
});
export const FORUM_TITLE_MAX_BYTES = 256;

/**
 * `undefined` for messages that aren't posts and for titles without visible characters. Truncates titles that are too
 * long, which only other apps write.
 */
export function forumTitle({ kind, tags }: { readonly kind: number; readonly tags: Tags }): string | undefined {
  const subject = kind === CHAT_MESSAGE_KIND ? tagValue(tags, 'subject') : undefined;
  return clipToBytes(visibleName(collapseBlanks(subject ?? '')), FORUM_TITLE_MAX_BYTES).trimEnd() || undefined;
}

/** The tags of a new post. Throws a message for the user. */
export function forumTitleTags(text: string): string[][] {
  const title = collapseBlanks(text);
  if (!visibleName(title)) throw new Error(translate(TEXTS.titleRequired));
  if (forumTitleBytes(title) > FORUM_TITLE_MAX_BYTES) {
    throw new Error(translate(TEXTS.titleTooLong, { max: FORUM_TITLE_MAX_BYTES }));
  }
  return [['subject', title]];
}

export const forumTitleBytes = (text: string): number => utf8ToBytes(collapseBlanks(text)).length;

const collapseBlanks = (text: string): string => text.replace(/\s+/g, ' ').trim();
