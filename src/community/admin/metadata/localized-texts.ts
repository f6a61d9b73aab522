// Names and descriptions in several languages, as they are stored: a text for each language code.
import { baseLanguage } from '#src/i18n/languages.ts';
import { isRecord } from '#src/core/shapes.ts';

export type LocalizedTexts = Readonly<Record<string, string>>;

/** For descriptions; names have 64. */
const MAX_BYTES = 1_024;
const LANGUAGE = /^[a-z]{2,3}$/;

/** A text that is too long is left out, not cut. Nothing when no text is left. */
export function parseLocalizedTexts(value: unknown, maxBytes = MAX_BYTES): LocalizedTexts | undefined {
  if (!isRecord(value)) return undefined;
  const isFit = (text: unknown): text is string =>
    typeof text === 'string' && text.trim() !== '' && new TextEncoder().encode(text).length <= maxBytes;
  return textsOf(
    Object.entries(value).flatMap(([key, text]) => (LANGUAGE.test(key) && isFit(text) ? [[key, text]] : [])),
  );
}

/** What somebody has typed, fit to be stored. */
export const trimLocalizedTexts = (texts: LocalizedTexts | undefined): LocalizedTexts | undefined =>
  textsOf(Object.entries(texts ?? {}).flatMap(([key, text]) => (text.trim() ? [[key, text.trim()]] : [])));

/** In the reader's language, else in English, else in any. */
export const pickLocalizedText = (texts: LocalizedTexts | undefined, locale: string): string =>
  texts?.[baseLanguage(locale)] || texts?.['en'] || Object.values(texts ?? {}).find(Boolean) || '';

/** The languages that an editor offers: the reader's own, then those that have a text. */
export const localizedLanguages = (maps: readonly (LocalizedTexts | undefined)[], locale: string): string[] => [
  ...new Set([baseLanguage(locale), ...maps.flatMap((texts) => Object.keys(texts ?? {}))]),
];

const textsOf = (entries: readonly (readonly string[])[]): LocalizedTexts | undefined =>
  entries.length > 0 ? (Object.fromEntries(entries) as LocalizedTexts) : undefined;
