import type { Edit } from '../text/model/types.ts';
import { loadEmojiData, loadedEmojiData, lookupNativeEmoji } from './emoji-data.ts';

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
