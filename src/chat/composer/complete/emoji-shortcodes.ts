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

/** Has either `native` or `customUrl`. */
export interface EmojiSuggestion {
  /** Prefixed with "custom:" for custom emoji. */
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

/**
 * The index of the colon that starts the shortcode before the caret, or -1. A colon after a letter or digit doesn't
 * start one: 10:30, https:
 */
export function findShortcodeStart(text: string, caret: number): number {
  for (let at = caret - 1; at >= 0; at--) {
    const char = text.charAt(at);
    if (char === ' ' || char === '\n' || char === '\t') return -1;
    if (char === ':' && at < caret - 1) return LETTER_OR_DIGIT.test(text.charAt(at - 1)) ? -1 : at;
  }
  return -1;
}

/**
 * Replaces a shortcode whose closing colon was just typed by its emoji. Shortcodes in `excluded` have another meaning
 * here.
 */
export function completeTypedShortcode(text: string, caret: number, excluded: ReadonlySet<string>): Edit | null {
  if (text.charAt(caret - 1) !== ':') return null;
  if (!loadedEmojiData()) {
    void loadEmojiData().catch(() => {}); // This shortcode stays as typed; the next one can be replaced.
    return null;
  }
  const start = caret < 3 ? -1 : findShortcodeStart(text, caret - 1);
  const shortcode = text.slice(start + 1, caret - 1);
  if (start < 0 || !SHORTCODE.test(shortcode) || excluded.has(shortcode)) return null;
  const replacement = lookupNativeEmoji(shortcode);
  return replacement === undefined ? null : { start, end: caret, replacement };
}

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
