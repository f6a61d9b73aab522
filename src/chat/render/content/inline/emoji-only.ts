// Messages that consist of only a few emoji are shown large.
import type { EmojiMap } from '#src/personal/emoji/custom-emojis.ts';

const MAX_ITEMS = 10;

const GLYPH = String.raw`(?:\p{Emoji_Presentation}|\p{Emoji}\uFE0F)[\u{1F3FB}-\u{1F3FF}]?`;
/** In this order: joined sequences, country flags, keycaps, regional flags, single emoji. */
const EMOJI = [
  String.raw`${GLYPH}(?:\u200D${GLYPH})+`,
  String.raw`[\u{1F1E6}-\u{1F1FF}]{2}`,
  String.raw`[0-9#*]\uFE0F\u20E3`,
  String.raw`\u{1F3F4}[\u{E0020}-\u{E007E}]+\u{E007F}`,
  GLYPH,
].join('|');
const ITEM = new RegExp(String.raw`\s*(?::([a-zA-Z0-9_-]+):|${EMOJI})\s*`, 'uy');

/** The number of emoji in a text; 0 if it contains anything else or too many. */
export function countLoneEmoji(text: string, customEmojis: EmojiMap): number {
  let count = 0;
  ITEM.lastIndex = 0;
  while (ITEM.lastIndex < text.length) {
    const match = ITEM.exec(text);
    const shortcode = match?.[1];
    if (!match || ++count > MAX_ITEMS || (shortcode !== undefined && !customEmojis.has(shortcode))) return 0;
  }
  return count;
}
