// Parses and normalises a community's rules. They are often pasted from other chat apps, whose markup for users,
// channels and emoji has no meaning here.
import { isRecord } from '#src/core/shapes.ts';
import { type LanguageTexts, parseApplyTexts, RULES_TEXT_MAX } from '#src/i18n/language-texts.ts';

/** The key of the rules in the custom settings of the community's metadata. */
export const RULES_CUSTOM_KEY = 'ostrel.rules';

/** The maximum value of a Date. */
const MAX_DATE_MS = 8.64e15;

export function readCommunityRules(metadata: Readonly<Record<string, unknown>> | undefined): LanguageTexts | undefined {
  const custom = metadata?.['custom'];
  return isRecord(custom) ? parseApplyTexts(custom[RULES_CUSTOM_KEY], RULES_TEXT_MAX) : undefined;
}

/** Converts the markup to plain text. */
export const cleanImportedRulesText = (text: string): string =>
  text
    .replace(/<\/([\p{L}\p{N}_ -]{1,64}):\d{5,25}>/gu, '/$1')
    .replace(/<a?:(\w{1,64}):\d{5,25}>/g, ':$1:')
    .replace(/<t:(-?\d{1,13})(?::[tTdDfFR])?>/g, (_, seconds: string) => dateOf(Number(seconds)))
    .replace(/[ \t]*<(?:#|@[!&]?)\d{5,25}>|[ \t]*<id:\w{1,32}>/g, '');

/** The form in which rules are stored; `undefined` if there are none. */
export function normalizeRulesTexts(rules: LanguageTexts | undefined): LanguageTexts | undefined {
  const texts = Object.entries(rules ?? {}).flatMap(([language, text]) => {
    const kept = cleanImportedRulesText(text).trim().slice(0, RULES_TEXT_MAX);
    return kept ? [[language, kept] as const] : [];
  });
  return texts.length > 0 ? Object.fromEntries(texts) : undefined;
}

/** Whether both would be stored identically. */
export function sameRulesTexts(a: LanguageTexts | undefined, b: LanguageTexts | undefined): boolean {
  const [first, second] = [normalizeRulesTexts(a) ?? {}, normalizeRulesTexts(b) ?? {}];
  return Object.keys({ ...first, ...second }).every((language) => first[language] === second[language]);
}

const dateOf = (seconds: number): string =>
  Math.abs(seconds * 1000) <= MAX_DATE_MS ? new Date(seconds * 1000).toISOString().slice(0, 10) : '';
