import type { EmojiMartData } from '@emoji-mart/data';
import type { CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import type { Edit } from '../text/model/types.ts';
import {
  emojiSearchList,
  loadEmojiData,
  loadedEmojiData,
  lookupNativeEmoji,
  type StandardEmoji,
} from './emoji-data.ts';

/** Exactly one of `native` and `customUrl` is there. */
export interface EmojiSuggestion {
  /** With "custom:" in front for custom emoji. */
  readonly id: string;
  readonly name: string;
  readonly native?: string;
  readonly customUrl?: string;
  /** Lower is better. */
  readonly score: number;
}

export const CUSTOM_ID_PREFIX = 'custom:';

const EMOJI_AUTOCOMPLETE_LIMIT = 8;
const SHORTCODE = /^[\w+-]+$/;
const LETTER_OR_DIGIT = /[\p{L}\p{N}_]/u;

/** The colon that opens the shortcode before the caret, or -1. One behind a letter or a digit opens none: 10:30, https: */
export function findShortcodeStart(text: string, caret: number): number {
  for (let at = caret - 1; at >= 0; at--) {
    const char = text.charAt(at);
    if (char === ' ' || char === '\n' || char === '\t') return -1;
    if (char === ':' && at < caret - 1) return LETTER_OR_DIGIT.test(text.charAt(at - 1)) ? -1 : at;
  }
  return -1;
}

/** The emoji for a name whose closing colon was just typed. `excluded` are shortcodes that mean something else here. */
export function completeTypedShortcode(text: string, caret: number, excluded: ReadonlySet<string>): Edit | null {
  if (text.charAt(caret - 1) !== ':') return null;
  if (!loadedEmojiData()) {
    void loadEmojiData().catch(() => {}); // This one stays as typed, the next is completed.
    return null;
  }
  const start = caret < 3 ? -1 : findShortcodeStart(text, caret - 1);
  const shortcode = text.slice(start + 1, caret - 1);
  if (start < 0 || !SHORTCODE.test(shortcode) || excluded.has(shortcode)) return null;
  const replacement = lookupNativeEmoji(shortcode);
  return replacement === undefined ? null : { start, end: caret, replacement };
}

/** The best matches: custom emoji first, then by how an emoji matches. */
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

/** 0 for the whole word, 1 for its beginning, 2 for a part of it. */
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
