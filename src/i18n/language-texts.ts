// Texts that users have written in several languages, such as the rules of a community.

/** By language tag: "en", "pt-BR". */
export type LanguageTexts = Readonly<Record<string, string>>;

export const RULES_TEXT_MAX = 4_000;
const TEXT_MAX = 500;
const LANGUAGE_TAG = /^[a-z]{2}(?:-[a-zA-Z]{2})?$/;

/** The valid texts, cut to `max` characters; undefined when there is none. */
export function parseApplyTexts(value: unknown, max = TEXT_MAX): LanguageTexts | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined;
  const texts = Object.entries(value).flatMap(([tag, text]: [string, unknown]) =>
    LANGUAGE_TAG.test(tag) && typeof text === 'string' && text.trim() ? [[tag, text.slice(0, max)] as const] : [],
  );
  return texts.length > 0 ? Object.fromEntries(texts) : undefined;
}

/** The text in the reader's language, otherwise in one that the reader may know. Empty when there is no text. */
export function pickApplyText(texts: LanguageTexts | undefined, locale: string): string {
  if (!texts) return '';
  const [language = ''] = locale.split('-');
  const known = [locale, language, 'en', 'ru'].find((tag) => texts[tag]);
  return (known ? texts[known] : Object.values(texts)[0]) ?? '';
}
