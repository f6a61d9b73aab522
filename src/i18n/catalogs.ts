import { catalogAddresses, fetchTexts } from './catalog-files.ts';
import type { MessageText } from './format-message.ts';
import { baseLanguage, LANGUAGES, type LanguageOption } from './languages.ts';
import { currentLanguage } from './translate.ts';

/** The texts of one language by message id. English needs none: its texts are in the code. */
export type MessageCatalog = Readonly<Record<string, MessageText>>;

/** A catalog begins with the texts of the first screens, and grows when the others come. */
const loaded = new Map<string, MessageCatalog>();
const whole = new Map<string, Promise<MessageCatalog | undefined>>();

export const hasCatalog = (language: string): boolean => catalogAddresses(language).length > 0;

/** Languages that have all their texts, in the order of the picker. */
export const offeredLanguages = (): readonly LanguageOption[] =>
  LANGUAGES.filter(({ code }) => code === 'en' || hasCatalog(code));

export const getLoadedCatalog = (language: string): MessageCatalog | undefined => loaded.get(language);

/** Enough to begin with. */
export const loadFirstTexts = (language: string): Promise<MessageCatalog | undefined> =>
  addTexts(language, catalogAddresses(language).slice(0, 1));

/** All texts of a language; nothing for one without a catalog. A failed load can be tried again. */
export function loadCatalog(language: string): Promise<MessageCatalog | undefined> {
  const known = whole.get(language);
  if (known) return known;
  const loading = addTexts(language, catalogAddresses(language).slice(loaded.has(language) ? 1 : 0));
  whole.set(language, loading);
  loading.catch(() => whole.delete(language));
  return loading;
}

/**
 * For whatever is drawn after the first screens: its texts come with it. Without a network it fails as its code does; where
 * only the texts can't be had, English is better than nothing.
 */
export async function loadLaterTexts(): Promise<void> {
  try {
    await loadCatalog(currentLanguage());
  } catch (error) {
    if (error instanceof TypeError) throw error;
    console.warn('A part of the page has no texts in its language:', error);
  }
}

async function addTexts(language: string, addresses: readonly string[]): Promise<MessageCatalog | undefined> {
  const texts = await Promise.all(addresses.map((address) => fetchTexts(address)));
  if (texts.length > 0) loaded.set(language, Object.assign(loaded.get(language) ?? {}, ...texts) as MessageCatalog);
  return loaded.get(language);
}

/** The texts that the service worker needs to word notifications itself. They are among the first. */
export function notificationMessages(locale: string): { locale: string; messages: MessageCatalog } | undefined {
  const language = baseLanguage(locale);
  const catalog = loaded.get(language);
  if (!catalog) return undefined;
  const messages = Object.fromEntries(Object.entries(catalog).filter(([id]) => id.startsWith('notification.')));
  return { locale: language, messages };
}
