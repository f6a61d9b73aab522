import { type CustomEmoji, emojiTagMap } from '#src/personal/emoji/custom-emojis.ts';
import { emojiTagsForText } from './message-tags.ts';

/** All pictures that an edited text needs: those that the message has brought along stay as they are. */
export function editedEmojiTags(
  text: string,
  tags: readonly (readonly string[])[],
  emojis: readonly CustomEmoji[],
): string[][] {
  const brought = [...emojiTagMap(tags)].map(([shortcode, url]) => ({ shortcode, url }));
  return emojiTagsForText(text, [...emojis, ...brought]);
}
