import { CATALOG_FILES } from './catalog-files.ts';
import { baseLanguage } from './languages.ts';
import { loadMessageParser } from './message-parser.ts';

/** Message id to ICU text, in one language. English needs none: its texts stand in the code. */
export type MessageCatalog = Readonly<Record<string, string>>;

const loaded = new Map<string, MessageCatalog>();
const loading = new Map<string, Promise<MessageCatalog>>();

const catalogFile = (code: string) => CATALOG_FILES[`./catalogs/${code}.json`];

export const hasCatalog = (code: string): boolean => catalogFile(code) !== undefined;

export const getLoadedCatalog = (code: string): MessageCatalog | undefined => loaded.get(code);

/** Resolves to nothing for English and unknown languages. A failed load can be tried again. */
export async function loadCatalog(code: string): Promise<MessageCatalog | undefined> {
  const catalog = loaded.get(code) ?? loading.get(code);
  if (catalog) return catalog;
  const load = catalogFile(code);
  if (!load) return undefined;
  const pending = Promise.all([load(), loadMessageParser()])
    .then(([messages]) => {
      loaded.set(code, messages);
      return messages;
    })
    .finally(() => loading.delete(code));
  loading.set(code, pending);
  return pending;
}

/** The texts that the service worker and the phone shell need to word notifications themselves. */
export function notificationMessages(locale: string): { locale: string; messages: MessageCatalog } | undefined {
  const language = baseLanguage(locale);
  const catalog = loaded.get(language);
  if (!catalog) return undefined;
  const messages = Object.fromEntries(Object.entries(catalog).filter(([id]) => id.startsWith('notification.')));
  return { locale: language, messages };
}
