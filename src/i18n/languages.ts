export interface LanguageOption {
  readonly code: string;
  readonly nativeName: string;
}

/** The available languages, in the order of the picker. */
export const LANGUAGES: readonly LanguageOption[] = [
  { code: 'en', nativeName: 'English' },
  { code: 'de', nativeName: 'Deutsch' },
  { code: 'es', nativeName: 'Español' },
  { code: 'fr', nativeName: 'Français' },
  { code: 'it', nativeName: 'Italiano' },
  { code: 'nl', nativeName: 'Nederlands' },
  { code: 'pt', nativeName: 'Português (Brasil)' },
  { code: 'ru', nativeName: 'Русский' },
  { code: 'ja', nativeName: '日本語' },
];

/** The language of a locale tag: "pt" of "pt-BR". */
export const baseLanguage = (locale: string): string => (locale.split('-', 1)[0] ?? '').toLowerCase();

export const isSupportedLanguage = (code: string | null | undefined): code is string =>
  LANGUAGES.some((language) => language.code === code);

/** The first preferred language that the app supports, otherwise English. */
export const detectLanguage = (preferred: readonly string[] = browserLanguages()): string =>
  preferred.map(baseLanguage).find(isSupportedLanguage) ?? 'en';

/**
 * The locale for dates and numbers: the chosen language with the user's region, as far as the browser's preferences
 * reveal it.
 */
export function localeWithRegion(language: string, preferred: readonly string[] = browserLanguages()): string {
  let fallbackRegion: string | undefined;
  for (const tag of preferred) {
    const locale = parseLocale(tag);
    if (!locale) continue;
    if (locale.language === language) return locale.region ? `${language}-${locale.region}` : language;
    fallbackRegion ??= locale.region;
  }
  return fallbackRegion ? `${language}-${fallbackRegion}` : language;
}

function parseLocale(tag: string): Intl.Locale | undefined {
  try {
    return new Intl.Locale(tag);
  } catch {
    return undefined; // Browsers report tags that Intl rejects, such as "C" or an empty string.
  }
}

function browserLanguages(): readonly string[] {
  if (typeof navigator === 'undefined') return [];
  if (navigator.languages?.length) return navigator.languages;
  return navigator.language ? [navigator.language] : [];
}
