import type { EmojiMartData } from '@emoji-mart/data';
import type { CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import { emojiSearchList, type StandardEmoji } from './emoji-search-list.ts';
import { CUSTOM_ID_PREFIX, type EmojiSuggestion } from './emoji-shortcodes.ts';

const EMOJI_AUTOCOMPLETE_LIMIT = 8;

/** The best matches: custom emoji first, then by quality of the match. */
export function searchEmojiShortcodes(
  query: string,
  customEmojis: readonly CustomEmoji[],
  data: EmojiMartData | undefined,
): EmojiSuggestion[] {
  const wanted = query.toLowerCase();
  if (!wanted) return [];
  const custom = customEmojis.map(({ shortcode, url }) => ({
    id: CUSTOM_ID_PREFIX + shortcode,
    name: shortcode,
    customUrl: url,
    score: scoreOf(wanted, shortcode.toLowerCase()) - 1,
  }));
  const standard = (data ? emojiSearchList(data) : []).map((emoji) => ({
    id: emoji.id,
    name: emoji.name,
    native: emoji.native,
    score: standardScore(wanted, emoji),
  }));
  return [...custom, ...standard]
    .filter(({ score }) => score < NO_MATCH - 1)
    .sort((first, second) => first.score - second.score)
    .slice(0, EMOJI_AUTOCOMPLETE_LIMIT);
}

const NO_MATCH = 100;

/** 0 for the whole word, 1 for a prefix, 2 for any other part. */
function scoreOf(wanted: string, word: string): number {
  if (word === wanted) return 0;
  if (word.startsWith(wanted)) return 1;
  return word.includes(wanted) ? 2 : NO_MATCH;
}

function standardScore(wanted: string, { id, name, keywords }: StandardEmoji): number {
  const byId = scoreOf(wanted, id);
  if (byId < NO_MATCH) return 2 + byId;
  const lowerName = name.toLowerCase();
  if (lowerName.startsWith(wanted)) return 5;
  if (lowerName.includes(wanted)) return 6;
  return keywords.some((keyword) => keyword.includes(wanted)) ? 7 : NO_MATCH;
}
