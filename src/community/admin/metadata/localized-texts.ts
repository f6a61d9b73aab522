// Names and descriptions in several languages, by language code.
import { baseLanguage } from '#src/i18n/languages.ts';
import { isRecord } from '#src/core/shapes.ts';

export type LocalizedTexts = Readonly<Record<string, string>>;

/** For descriptions. The limit for names is 64. */
const MAX_BYTES = 1_024;
const LANGUAGE = /^[a-z]{2,3}$/;

/** Drops texts that are too long instead of truncating them. `undefined` if none is left. */
export function parseLocalizedTexts(value: unknown, maxBytes = MAX_BYTES): LocalizedTexts | undefined {
  if (!isRecord(value)) return undefined;
  const isFit = (text: unknown): text is string =>
    typeof text === 'string' && text.trim() !== '' && new TextEncoder().encode(text).length <= maxBytes;
  return textsOf(
    Object.entries(value).flatMap(([key, text]) => (LANGUAGE.test(key) && isFit(text) ? [[key, text]] : [])),
  );
}

/** Prepares user input for storage. */
export const trimLocalizedTexts = (texts: LocalizedTexts | undefined): LocalizedTexts | undefined =>
  textsOf(Object.entries(texts ?? {}).flatMap(([key, text]) => (text.trim() ? [[key, text.trim()]] : [])));

/** The text in the user's language, otherwise in English, otherwise in any language. */
export const pickLocalizedText = (texts: LocalizedTexts | undefined, locale: string): string =>
  texts?.[baseLanguage(locale)] || texts?.['en'] || Object.values(texts ?? {}).find(Boolean) || '';

/** The languages to offer in an editor: the user's own, then those that have a text. */
export const localizedLanguages = (maps: readonly (LocalizedTexts | undefined)[], locale: string): string[] => [
  ...new Set([baseLanguage(locale), ...maps.flatMap((texts) => Object.keys(texts ?? {}))]),
];

const textsOf = (entries: readonly (readonly string[])[]): LocalizedTexts | undefined =>
  entries.length > 0 ? (Object.fromEntries(entries) as LocalizedTexts) : undefined;
