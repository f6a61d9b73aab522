import { type CustomEmoji, emojiTagMap } from '#src/personal/emoji/custom-emojis.ts';
import { emojiTagsForText } from './message-tags.ts';

/** All emoji tags that an edited text needs. Emoji that the message already used keep their images. */
export function editedEmojiTags(
  text: string,
  tags: readonly (readonly string[])[],
  emojis: readonly CustomEmoji[],
): string[][] {
  const brought = [...emojiTagMap(tags)].map(([shortcode, url]) => ({ shortcode, url }));
  return emojiTagsForText(text, [...emojis, ...brought]);
}
